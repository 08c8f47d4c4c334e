#include "message/PictureFormats.h"
#include "shared/Strings.h"

std::string PictureExtension(std::string_view bytes) {
  using namespace std::string_view_literals;
  if (bytes.starts_with("\x89PNG\r\n"sv)) return "png";
  if (bytes.starts_with("\xFF\xD8\xFF"sv)) return "jpg";
  if (bytes.starts_with("GIF8"sv)) return "gif";
  if (bytes.starts_with("BM"sv) && bytes.size() > 26) return "bmp";
  if (bytes.starts_with("RIFF"sv) && bytes.substr(std::min<size_t>(8, bytes.size()), 4) == "WEBP"sv) return "webp";
  return "";
}

bool IsPictureContent(std::string_view bytes) {
  using namespace std::string_view_literals;
  constexpr size_t startOfDrawing = 4096; // before it stand a type, comments and entities
  return !PictureExtension(bytes).empty() || bytes.starts_with("\0\0\1\0"sv) ||
         (TrimView(bytes.substr(bytes.starts_with("\xEF\xBB\xBF") ? 3 : 0)).starts_with('<') &&
          PosFromNoCase("<svg", bytes.substr(0, startOfDrawing)) != std::string_view::npos);
}
