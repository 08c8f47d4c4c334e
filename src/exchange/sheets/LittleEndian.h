// Numbers as old files hold them, the lowest byte first.
#pragma once
#include <bit>
#include <cstring>
#include <string_view>

static_assert(std::endian::native == std::endian::little);

/// 0 beyond the end of the bytes.
template <class TNumber> TNumber LittleEndian(std::string_view bytes, size_t at) {
  TNumber number{};
  if (at <= bytes.size() && bytes.size() - at >= sizeof number) std::memcpy(&number, bytes.data() + at, sizeof number);
  return number;
}
