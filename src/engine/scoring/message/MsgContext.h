// Counters that the reading of a message shares with its scoring.
#pragma once
#include <cstdint>

struct TMsgContext {
  bool EmptyBody = false; // neither text nor HTML nor any other part
  uint16_t ReceivedCount = 0;

  void Clear() { *this = TMsgContext(); }
};
