/*
 * Splits an IPv4 number by the old address classes and derives flags and texts from it. SetBlock
 * turns dotted text into a number and hands it to SetValue, which resets the flags, finds the
 * class and then writes the texts. Network and Host stay 0 for classes D and E, so GetValue
 * returns 0 for them.
 */
#include "engine/scoring/message/Ip.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include <algorithm>
#include <cstdio>
#include <utility>

namespace {

/// First bytes of networks that nobody had, from and to.
constexpr std::pair<uint8_t, uint8_t> UnassignedBytes[] = {
    {5, 5},     {14, 14},   {23, 23},   {31, 31},   {36, 36},   {39, 39},   {42, 42},   {49, 49},   {78, 79},
    {101, 105}, {107, 109}, {111, 111}, {119, 119}, {121, 122}, {174, 179}, {181, 183}, {197, 197},
};

constexpr uint32_t Address(uint32_t a, uint32_t b, uint32_t c, uint32_t d) { return a << 24 | b << 16 | c << 8 | d; }

/// A class of addresses: how its first byte begins, and which bits name the computer.
struct TNetClass {
  char Name;
  uint32_t FirstAddress, HostMask;
};
// Searched from the top down: the first entry whose FirstAddress is not above the address wins,
// and the A entry at 0 catches the rest.
constexpr TNetClass NetClasses[] = {
    {'E', Address(240, 0, 0, 0), 0}, // neither has networks
    {'D', Address(224, 0, 0, 0), 0},      {'C', Address(192, 0, 0, 0), 0xFF},
    {'B', Address(128, 0, 0, 0), 0xFFFF}, {'A', 0, 0xFFFFFF},
};

bool IsPrivate(uint32_t network) {
  return network == Address(10, 0, 0, 0) || network == Address(127, 0, 0, 0) ||
         (network >= Address(172, 16, 0, 0) && network <= Address(172, 31, 0, 0)) ||
         (network >= Address(192, 168, 0, 0) && network <= Address(192, 168, 255, 0));
}

} // namespace

void TIp::SetValue(uint32_t address) {
  Invalid = Unassigned = Private = false;
  Network = Host = 0;
  if (address == 0) {
    Invalid = true;
    return;
  }
  const TNetClass &netClass = *std::find_if(std::begin(NetClasses), std::end(NetClasses),
                                            [address](const TNetClass &c) { return address >= c.FirstAddress; });
  NetClass = netClass.Name;
  if (netClass.HostMask == 0) {
    Invalid = true;
  } else {
    Network = address & ~netClass.HostMask;
    Host = address & netClass.HostMask;
    Private = IsPrivate(Network);
    // Networks of class A are small enough to test all of them.
    Invalid = Host == netClass.HostMask && (!Private || NetClass == 'A');
  }
  const auto first = static_cast<uint8_t>(address >> 24);
  Unassigned = std::any_of(std::begin(UnassignedBytes), std::end(UnassignedBytes),
                           [first](const auto &range) { return first >= range.first && first <= range.second; });
  char text[24];
  std::snprintf(text, sizeof text, "%u.%u.%u.%u", address >> 24, address >> 16 & 0xFF, address >> 8 & 0xFF,
                address & 0xFF);
  Text = text;
  std::snprintf(text, sizeof text, "%08X", address);
  HexText = text;
}

void TIp::SetBlock(TBlock dotted) {
  uint32_t address = 0;
  TBlock number;
  for (int i = 0; i < 4; ++i) {
    BlockBeforeChar(dotted, number, '.');
    // Only the low byte of a number counts: 300 becomes 44.
    address = address << 8 | (static_cast<uint32_t>(BlockToInt(number, 0)) & 0xFF);
  }
  SetValue(address);
}
