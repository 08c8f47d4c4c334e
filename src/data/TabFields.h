// The fields of a stored line: what stands between its tabs. Passes over a million rows look for one of the last columns
// again and again, so the tabs before it are counted sixteen bytes at a time.
#pragma once
#include <bit>
#include <cstring>
#include <string_view>
#ifdef __SSE2__
#include <emmintrin.h>
#endif

/// Empty beyond the last field, and then without an address.
inline std::string_view FieldOfLine(std::string_view line, int field) {
  const char *at = line.data(), *const end = at + line.size();
  if (!at) return {};
#ifdef __SSE2__
  const __m128i tabs = _mm_set1_epi8('\t'), one = _mm_set1_epi8(1);
  for (; field > 0 && end - at >= 16; at += 16) {
    const __m128i found = _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i *>(at)), tabs);
    const __m128i sums = _mm_sad_epu8(_mm_and_si128(found, one), _mm_setzero_si128());
    const int count = _mm_cvtsi128_si32(sums) + _mm_extract_epi16(sums, 4);
    if (count < field) {
      field -= count;
      continue;
    }
    auto places = static_cast<unsigned>(_mm_movemask_epi8(found));
    for (; field > 1; --field) places &= places - 1;
    at += std::countr_zero(places) + 1;
    field = 0;
    break;
  }
#endif
  for (; field > 0; --field) {
    at = static_cast<const char *>(std::memchr(at, '\t', static_cast<size_t>(end - at)));
    if (!at) return {};
    ++at;
  }
  const void *stop = std::memchr(at, '\t', static_cast<size_t>(end - at));
  return {at, static_cast<size_t>((stop ? static_cast<const char *>(stop) : end) - at)};
}
