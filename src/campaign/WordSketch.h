// What a message says, in a few hundred characters: enough to tell a corrected one from next month's.
#pragma once
#include <string>
#include <string_view>

/// Of the different words, in hexadecimal digits. Case, punctuation and addresses of links don't matter.
std::string SketchOfWords(std::string_view text);
/// Somebody has corrected a few words, a date or a price, say. Two issues of a newsletter share less, even short ones with a long
/// foot.
bool SayNearlySame(std::string_view sketch, std::string_view other);
