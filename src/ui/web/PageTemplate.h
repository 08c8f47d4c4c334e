// Fills the places of a program page or style sheet before it is served, so that it arrives in the language and
// the colours of the program:
//
//   {{qsKey}}        the text of the language key, escaped; right between tags and inside attributes
//   {{html qsKey}}   the text of the key with its markup
//   {{icon name}}    a picture of the program's family, in the colour of the text around it
//   {{color name}}   a colour of the look by its name in TColors
//   {{scheme}}       "light" or "dark"
#pragma once
#include <string>
#include <string_view>

std::string FillPageTemplate(std::string_view text);
