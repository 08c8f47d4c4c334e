/*
 * Brings a text in from a file that the person picks, and writes one out to such a file. Both ways
 * start in the folder last used for that kind of text and remember the new one. HTML goes through
 * page import on its way in; on its way out, pictures from the kind's own folder are embedded as
 * base64, so that the file can stand alone.
 */
#include "contents/TextFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/PageImport.h"
#include "editor/IncludedPictures.h"
#include "message/HtmlReferences.h"
#include "message/HtmlTokens.h"
#include "message/PictureFormats.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/TextImport.h"
#include <QByteArray>
#include <algorithm>
#include <optional>

namespace {

constexpr int Utf16CodePageOfTexts = 1200;

// A reference, since callers also assign through it; `kind.Folder` must be a valid index into the
// program's folders.
std::string &LastFolderOf(TSession &session, const TTextFileKind &kind) {
  return session.Program.Folders[static_cast<size_t>(kind.Folder)];
}

/// Its pictures travel in it: an import takes no file that a page names elsewhere.
std::string WithPicturesInside(std::string_view html, const std::string &folder) {
  return ChangeAddressesOf(html, [&](std::string_view address, AddressPlace place) -> std::optional<std::string> {
    const auto path = PathOfReference(address);
    // Links and whatever lies outside `folder` are passed over, even where they name a picture.
    if (!path || IsLink(place) || !IsInside(*path, folder)) return {};
    const std::string bytes = ReadFileIfExists(FindWhateverCase(*path)).value_or(""), kind = PictureExtension(bytes);
    if (kind.empty()) return {};
    // `fromRawData` doesn't copy: `bytes` has to live until the encoding is done.
    const std::string encoded = QByteArray::fromRawData(bytes.data(), qsizetype(bytes.size())).toBase64().toStdString();
    // The media type is "image/jpeg", so "jpg" can't be used as it is.
    return "data:image/" + (kind == "jpg" ? "jpeg" : kind) + ";base64," + encoded;
  });
}

bool HasTags(std::string_view text) {
  return std::ranges::any_of(HtmlTokens(text),
                             [](const THtmlToken &token) { return token.Kind != HtmlTokenKind::Text; });
}

} // namespace

std::optional<std::string> ImportText(TSession &session, const TTextFileKind &kind, const std::string &caption) {
  const auto file =
      session.Ask.AskFile({.kinds = kind.Kinds, .start = LastFolderOf(session, kind), .caption = caption});
  if (!file) return {};
  LastFolderOf(session, kind) = FolderOf(*file);
  const auto text = StreamConvertCodePageToUnicode(ReadFile(*file), kind.IsHtml, session.Ask);
  if (!text || !kind.IsHtml) return text;
  if (!HasTags(*text)) return HtmlToText(*text);
  TMessageContent page;
  page.CampaignFolder = kind.PicturesFolder;
  page.CorrectHtmlLinksSep = false;
  const std::string html = TIncludedPictures(kind.PicturesFolder).TakeData(*text);
  // The text is UTF-8 by now, and the mark in front says so.
  if (!ImportPage(page, FileUrl(*file), "\xEF\xBB\xBF" + html, session.Ask)) return {};
  return page.GetSource();
}

void ExportText(TSession &session, const TTextFileKind &kind, const std::string &caption, std::string_view text) {
  const auto file = session.Ask.AskFile(
      {.kinds = kind.Kinds, .start = LastFolderOf(session, kind), .save = true, .caption = caption});
  if (!file) return;
  LastFolderOf(session, kind) = FolderOf(*file);
  const std::string whole = kind.IsHtml ? WithPicturesInside(text, kind.PicturesFolder) : std::string(text);
  // Going through "\n" first keeps an existing "\r\n" from becoming "\r\r\n".
  const std::string lines = Replace(Replace(whole, "\r\n", "\n"), "\n", "\r\n");
  // Success leaves by the `return`; after an EFileError the same file is tried again until the
  // person declines.
  for (;;) {
    try {
      return WriteFile(*file, kind.IsHtml ? "\xEF\xBB\xBF" + lines
                                          : "\xFF\xFE" + EncodeText(lines + "\r\n", Utf16CodePageOfTexts));
    } catch (const EFileError &) {
      if (!ConfirmAct(session.Ask, LocFormat("qsWriteToDiskError", "-> " + FileNameOf(*file)), "qsRetry")) return;
    }
  }
}
