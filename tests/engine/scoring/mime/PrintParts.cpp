// Prints the parts of messages for compare-with-python.py. It reads a file name a line and answers with a line
// for each part (type, file name, flags, decoded bytes in hexadecimal digits, with tabs between) and an empty line.
#include "engine/scoring/mime/BlockMsg.h"
#include <cstdio>
#include <fstream>
#include <iostream>
#include <iterator>

namespace {

std::string Hexadecimal(TBlock bytes) {
  std::string text;
  for (char c : bytes.View()) {
    text += HexDigits[static_cast<uint8_t>(c) >> 4];
    text += HexDigits[c & 15];
  }
  return text;
}

} // namespace

int main() {
  constexpr TMimeProfile asSent{.ReturnedMail = false, .ConvertCharsets = false};
  TBlockMsg message(asSent);
  for (std::string name; std::getline(std::cin, name);) {
    std::ifstream file(name, std::ios::binary);
    std::string buffer(std::istreambuf_iterator<char>(file), {});
    message.Clear();
    message.Parse(buffer);
    for (TBlockPart *part : message.Parts)
      std::cout << Hexadecimal(part->MimeType) << '\t' << Hexadecimal(part->FileNameBlock) << '\t' << part->Flags
                << '\t' << Hexadecimal(part->DecodeContent()) << '\n';
    std::cout << std::endl;
  }
}
