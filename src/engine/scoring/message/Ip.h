// An IPv4 address and what its number tells: the old classes, private and unassigned networks.
#pragma once
#include "engine/blocks/Block.h"
#include <string>

class TIp {
public:
  std::string Text;        // "10.1.2.3"
  std::string HexText;     // "0A010203"
  bool Invalid = false;    // 0.0.0.0, a broadcast address, or no address of a computer
  bool Unassigned = false; // in a network that nobody had when forgers liked to use them
  char NetClass = '\0';    // 'A' to 'E'
  uint32_t Network = 0;
  uint32_t Host = 0;
  bool Private = false;

  void Clear() { *this = TIp(); }
  /// The first byte is the most significant. The texts of an address before it stay when this is 0.
  void SetValue(uint32_t address);
  void SetBlock(TBlock dotted);
  uint32_t GetValue() const { return Network + Host; }
};
