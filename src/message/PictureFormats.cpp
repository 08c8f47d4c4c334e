#include "message/PictureFormats.h"
#include "base/Paths.h"
#include "message/HtmlCharacters.h"
#include "message/HtmlTokens.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>

std::string PictureExtension(std::string_view bytes) {
  using namespace std::string_view_literals;
  if (bytes.starts_with("\x89PNG\r\n"sv)) return "png";
  if (bytes.starts_with("\xFF\xD8\xFF"sv)) return "jpg";
  if (bytes.starts_with("GIF8"sv)) return "gif";
  constexpr size_t measure = 15; // the upper bytes of a small number: a text may begin with "BMW"
  if (bytes.starts_with("BM"sv) && bytes.size() > 26 && bytes.substr(measure, 3) == "\0\0\0"sv) return "bmp";
  if (bytes.starts_with("RIFF"sv) && bytes.substr(std::min<size_t>(8, bytes.size()), 4) == "WEBP"sv) return "webp";
  return "";
}

namespace {

/// The name of the first element, behind declaration, type and comments.
std::string_view RootElement(std::string_view text) {
  constexpr std::string_view mark = "\xEF\xBB\xBF";
  if (text.starts_with(mark)) text.remove_prefix(mark.size());
  for (;;) {
    text = TrimView(text);
    std::string_view end = ">";
    if (text.starts_with("<!--")) end = "-->";
    else if (text.starts_with("<?")) end = "?>";
    else if (text.starts_with("<!") && text.find('[') < text.find('>')) end = "]>"; // with entities of its own
    else if (!text.starts_with("<!")) break;
    const size_t at = text.find(end);
    if (at == text.npos) return {};
    text.remove_prefix(at + end.size());
  }
  if (!text.starts_with('<')) return {};
  const std::string_view name = text.substr(1, text.find_first_of(" \t\r\n/>", 1) - 1);
  return name.substr(name.find(':') + 1); // npos + 1 is 0
}

std::string ExtensionOfAny(std::string_view bytes) {
  using namespace std::string_view_literals;
  if (std::string extension = PictureExtension(bytes); !extension.empty()) return extension;
  return bytes.starts_with("\0\0\1\0"sv) ? "ico" : IsDrawing(bytes) ? "svg" : "";
}

} // namespace

bool IsDrawing(std::string_view bytes) { return EqualNoCase(RootElement(bytes), "svg"); }

bool IsPictureContent(std::string_view bytes) { return !ExtensionOfAny(bytes).empty(); }

std::string NameOfPicture(const std::string &name, std::string_view bytes) {
  if (IsOneOf(ExtensionOf(name), {"png", "jpg", "jpeg", "jpe", "jfif", "gif", "bmp", "webp", "svg", "ico"}))
    return name;
  const std::string extension = ExtensionOfAny(bytes);
  return extension.empty() ? name : ExtractFilenameNoExt(name) + "." + extension;
}

bool IsDrawingWithProgram(std::string_view bytes) {
  if (!IsDrawing(bytes)) return false;
  const std::string text = LowerText(DecodeEntities(bytes));
  for (const char *sign : {"script", "<!entity", "foreignobject", "<iframe", "<embed", "<object", "<handler"})
    if (text.find(sign) != text.npos) return true;
  for (size_t at = text.find("on"); at != text.npos; at = text.find("on", at + 1)) { // onload = ...
    const size_t end = std::min(text.find_first_not_of("abcdefghijklmnopqrstuvwxyz", at), text.size());
    const bool begins = at > 0 && std::string_view(" \t\r\n\f/\"'").find(text[at - 1]) != std::string_view::npos;
    if (begins && TrimView(std::string_view(text).substr(end)).starts_with('=')) return true;
  }
  return false;
}
