// Whole numbers for people to read, as the interface's language writes them.
#pragma once
#include <cstdint>
#include <string>

/// "1,234", "1.234"
std::string NumberText(int64_t number);
