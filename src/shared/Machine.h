// What the program tells others of the machine it runs on.
#pragma once
#include "shared/Dates.h"
#include <cstdint>
#include <string>
#include <string_view>

/// The machine's full name for Message-IDs and content ids: letters, digits, "-" and "." only. May be empty.
std::string GetHostName();
/// "Ann Miller (office-2)", as the system knows the person.
std::string GetPersonHere();
/// "<" date and time, ".", random hexadecimal digits, "@", host ">". Without a date the current UTC time, with
/// an empty host GetHostName.
std::string GetFullMessageID(std::string_view host, uint16_t randomLength, TDateTime date = {});
