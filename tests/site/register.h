#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

/// Registers the site's module as its administrator would; "-u" takes it away again.
inline void RegisterSiteModule(const std::string& option = "") {
    EXPECT_EQ(std::system(("'" REGISTER_TOOL "' " + option + " '" SITE_MODULE "'").c_str()), 0);
}
