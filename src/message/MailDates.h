// Dates as mail headers write them.
#pragma once
#include <ctime>
#include <string>

/// "Mon, 5 Jan 2026 09:30:00 +0530": local time with the offset that holds on that date.
std::string MailDateTime(std::time_t time);
std::string MailDateTime(const std::tm &clock);
/// "Mon, 05 Jan 2026 09:30:00 GMT": the form of web servers.
std::string HttpDateTime(std::time_t time);
