// Signatures of attached documents.
#pragma once
#include <string>
#include <string_view>

/// "PDF:1.4/Ca,Pa/LF!": the version, then for each object the names in it, "!" when it holds data. "PDF:Exploit" for a
/// known attack.
std::string PdfShape(std::string_view content);
/// "MPEG1.0!Layer3!128!44100!JS Stereo!None!Original!NonCopyright"; empty when no frame is found.
std::string Mp3Shape(std::string_view content);
