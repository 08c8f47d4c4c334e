// One hit: a person opened the message or clicked a link of it. Two files hold hits, a line each, with tabs between
// the fields, and lines end with CR LF:
//
//   Tracking/Results.last   as the online service delivers them
//     DT, MD5, UID                                     and perhaps Virtual or Number
//     DT, MD5, UID, CC, RC, City, Lat, Lon             and perhaps Virtual or Number
//   Tracking/Results.txt    the results of the campaign, with a header line, ordered by MD5, DT and UID
//     DT, MD5, UID, Virtual, CC, RC, City, Lat, Lon
//
//   DT       UTC, "yyyymmddhhnn"
//   MD5      the key of the person's address
//   UID      the id of the link; "-1" is the opening, and no id that begins with "-" is a click
//   Number   "#" and the number of the hit at the service; it grows
//   Virtual  "1" when the hit was concluded and not seen
//   CC ...   country, region, city and where that is; often empty
//
// The lines come from outside: what is no hit reads as none.
#pragma once
#include "shared/Dates.h"
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// The key of an address as two numbers, in the order in which tables sort such keys: letter case doesn't count.
struct TRecipientKey {
  uint64_t First = 0, Last = 0;
  /// A "+" may have become a blank on its way. None for what is no key.
  static std::optional<TRecipientKey> From(std::string_view text);
  auto operator<=>(const TRecipientKey &) const = default;
};

struct THit {
  TRecipientKey Recipient;
  std::string_view Key; // as the line has it
  int32_t Minute = 0;   // since 1970
  int32_t Link = 0;     // UID
  bool Virtual = false;
  std::string_view Place; // CC to Lon with their tabs; empty for none

  bool IsClick() const { return Link >= 0; }
};

/// Of a hit, in UTC.
inline TDateTime HitTime(int32_t minute) { return TDateTime::FromUnixTime(int64_t(minute) * 60'000); }

std::optional<THit> ReadDeliveredHit(std::string_view line);
std::optional<THit> ReadStoredHit(std::string_view line);
/// Its DT.
std::string StampOf(const THit &hit);
/// A line of "Results.txt" with its end.
void AppendStoredHit(std::string &out, const THit &hit);

constexpr std::string_view StoredHitsHeader = "DT\tMD5\tUID\tVirtual\tCC\tRC\tCity\tLat\tLon";

/// The next line of a text without its end, which is taken from the text.
std::string_view TakeLine(std::string_view &text);
