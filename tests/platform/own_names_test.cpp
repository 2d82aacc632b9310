// A program has the global names for itself: functions of its own never take the place of the library's.
#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "mervon.h"
#include "tests/analyzer/analyzer.h"

void InstallDrivers();

#pragma GCC visibility push(default)  // as in a program that is built without our options

std::string ReadFile(const std::filesystem::path&) {
    return "the program's own\n";
}
std::string_view Trim(std::string_view) {
    return "the program's own";
}
std::vector<std::string_view> Cut(std::string_view, std::string_view) {
    return {};
}
int32_t Fail(int32_t, std::string_view) {
    return 0;
}

#pragma GCC visibility pop

TEST(OwnNames, LeaveTheDriversAlone) {
    InstallDrivers();
    Analyzer analyzer;
    ViSession vi = VI_NULL;
    ASSERT_EQ(Mvr_init(analyzer.Resource().c_str(), VI_TRUE, VI_FALSE, &vi), VI_SUCCESS);
    EXPECT_EQ(Mvr_close(vi), VI_SUCCESS);

    EXPECT_LT(Mvr_init("nowhere", VI_TRUE, VI_FALSE, &vi), 0);
}
