/*
 * Writes times for mail and HTTP headers. The names come from tables, so the locale of the machine
 * doesn't change them.
 */
#include "message/MailDates.h"
#include <cstdio>
#include <cstdlib>

namespace {

constexpr const char *Days[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr const char *Months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

} // namespace

std::string MailDateTime(std::time_t time) {
  std::tm local{};
  localtime_r(&time, &local);
  return MailDateTime(local);
}

// Needs weekday and month in range, as they index the tables, and `tm_gmtoff` set.
std::string MailDateTime(const std::tm &local) {
  // The sign is written apart, so hours and minutes come from the absolute value: -12600 seconds
  // are 210 minutes, "-0330".
  const long minutes = std::labs(local.tm_gmtoff) / 60;
  char text[64];
  std::snprintf(text, sizeof text, "%s, %d %s %04d %02d:%02d:%02d %c%02ld%02ld", Days[local.tm_wday], local.tm_mday,
                Months[local.tm_mon], local.tm_year + 1900, local.tm_hour, local.tm_min, local.tm_sec,
                local.tm_gmtoff < 0 ? '-' : '+', minutes / 60, minutes % 60);
  return text;
}

// HTTP dates are in GMT, whatever the local zone.
std::string HttpDateTime(std::time_t time) {
  std::tm utc{};
  gmtime_r(&time, &utc);
  char text[64];
  std::snprintf(text, sizeof text, "%s, %02d %s %04d %02d:%02d:%02d GMT", Days[utc.tm_wday], utc.tm_mday,
                Months[utc.tm_mon], utc.tm_year + 1900, utc.tm_hour, utc.tm_min, utc.tm_sec);
  return text;
}
