// Texts without letter case and accents, for passes over many rows: a buffer is reused, and plain ASCII,
// which most fields are, takes one look-up a byte.
#pragma once
#include <string>
#include <string_view>

void AppendFolded(std::string &out, std::string_view text);

class TFolder {
public:
  /// Lives until the next call.
  std::string_view operator()(std::string_view text) {
    room_.clear();
    AppendFolded(room_, text);
    return room_;
  }

private:
  std::string room_;
};

/// Equal without letter case: accents count.
bool SameCaption(std::string_view a, std::string_view b);

/// The characters from `offset` on, at most `length`, counted as characters.
std::string_view Characters(std::string_view text, size_t offset, size_t length);
std::string_view LastCharacters(std::string_view text, size_t length);
size_t CharacterCount(std::string_view text);
