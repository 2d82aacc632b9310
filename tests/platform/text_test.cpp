/*
 * Checks that text survives the change between UTF-8 and UTF-16 even where it is not valid UTF-8,
 * and that numbers are written and read alike under a locale with a decimal comma.
 */
#include "mervon/text.h"

#include <gtest/gtest.h>

#include <clocale>

using namespace mervon;

TEST(Text, EveryByteSequenceSurvivesTheWayThroughUtf16) {
    std::string every;
    for (int byte = 0; byte < 256; ++byte) every += static_cast<char>(byte);
    for (const std::string& text :
         {every, std::string("\xF0\x9F\x93\xA1 5 \xC2\xB5s"), std::string("\xE2\x82"),
          std::string("\xED\xA0\x80"), std::string("\xC0\x80")})
        EXPECT_EQ(ToUtf8(ToUtf16(text)), text);
    // Beyond U+FFFF one character takes two UTF-16 units.
    EXPECT_EQ(ToUtf16("\xF0\x9F\x93\xA1").size(), 2u);
}

TEST(Text, NumbersDoNotFollowTheLocale) {
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    EXPECT_EQ(NumberText(0.1), "0.1");
    EXPECT_EQ(NumberText(1e9), "1000000000");
    EXPECT_EQ(NumberText(-2.5e-7), "-2.5e-07");
    EXPECT_EQ(ParseReal(" +1.5E+03, 7"), 1500.0);
    EXPECT_EQ(ParseReal("-0.25"), -0.25);
    for (const char* word : {"", "inf", "nan", "+-1", "ERR"}) EXPECT_FALSE(ParseReal(word)) << word;
    EXPECT_EQ(ParseInteger("+16,\"x\""), 16);
    EXPECT_FALSE(ParseInteger("x"));
    // Out of range, the result stops at the nearer limit instead of wrapping.
    EXPECT_EQ(ParseInteger("99999999999999999999"), INT64_MAX);
    EXPECT_EQ(ParseInteger(" -99999999999999999999"), INT64_MIN);
}
