/*
 * Checks that a page whose pictures point at cached copies on disk gets their outside addresses
 * back, while pictures of the campaign itself and ordinary links stay as they are; the files are
 * really written below TMPDIR, which must be set.
 */
#include "message/EditorLinks.h"
#include "base/Files.h"
#include <cstdlib>
#include <gtest/gtest.h>

TEST(EditorLinks, CopiesGetTheirOutsideAddressesBack) {
  const std::string folder = std::string(std::getenv("TMPDIR")) + "/campaign/";
  ForcePath(folder + "Html/Cache/");
  ForcePath(folder + "Html/Included/");
  WriteFile(folder + "Html/Cache/http___a.fr_b_x.png_1", "x");
  WriteFile(folder + "Html/Included/own.png", "x");
  const auto correct = [&](const std::string &html) {
    // Both addresses have the same path; the _1 at the end of the copy's name selects the one with
    // ?1.
    return CorrectEditorLinks(html, folder, {"http://a.fr/b/x.png?1", "http://a.fr/b/x.png?2"});
  };
  EXPECT_EQ(correct("<IMG alt=a src='file://" + folder + "Html/Cache/http___a.fr_b_x.png_1'> <b>"),
            "<IMG alt=a src='http://a.fr/b/x.png?1'> <b>");
  EXPECT_EQ(correct("<td background=\"file://" + folder + "Html/Included/own.png\">"),
            "<td background=\"file://" + folder + "Html/Included/own.png\">");
  EXPECT_EQ(correct("<a href='http://a.fr/'>"), "<a href='http://a.fr/'>");
}
