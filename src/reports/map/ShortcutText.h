// How a shortcut reads: "Maj + Ctrl + F5" in French, in the other languages by the names of their keyboards.
#pragma once
#include <cstdint>
#include <string>

std::string ShortcutText(uint16_t shortcut);
