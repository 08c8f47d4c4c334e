// Files as they travel in a message: Base64 in lines of 76 characters, without a line end behind the last one.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

/// Gives the encoded file piece by piece, however large it is. Throws EFileError.
void Base64OfFile(const std::string &path, const std::function<void(std::string_view)> &write);
/// What so many bytes become.
int64_t Base64Size(int64_t bytes);
