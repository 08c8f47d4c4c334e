// A list of people as long as a benchmark wants it: 20 columns, 160 bytes a row, a header line.
#pragma once
#include <cstdint>
#include <string>

inline std::string MakeLargeList(int rows) {
  static const char *const names[] = {"Léa", "Bob", "Zoé", "Émile", "Anne-Marie", "Karim", "José", "Ute"};
  std::string text = "Email\tPrénom\tNom\tVille";
  for (int column = 5; column <= 20; ++column) text += "\tC" + std::to_string(column);
  text += "\r\n";
  uint32_t random = 7;
  const auto next = [&random] { return random = random * 1664525 + 1013904223, random >> 8; };
  for (int row = 0; row < rows; ++row) {
    text += "person" + std::to_string(next()) + "@example" + std::to_string(next() % 5000) + ".com\t" +
            names[next() % 8] + "\tFamily" + std::to_string(next() % 50000) + "\tVille" + std::to_string(next() % 900);
    for (int column = 5; column <= 20; ++column) text += '\t' + std::to_string(next() % 1000000);
    text += "\r\n";
  }
  return text;
}
