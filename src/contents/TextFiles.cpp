#include "contents/TextFiles.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "campaign/PageImport.h"
#include "editor/IncludedPictures.h"
#include "message/HtmlTokens.h"
#include "session/Session.h"
#include "shared/Acts.h"
#include "shared/Charsets.h"
#include "shared/Html.h"
#include "shared/Loc.h"
#include "shared/StoredPaths.h"
#include "shared/Strings.h"
#include "shared/TextImport.h"
#include <algorithm>

namespace {

constexpr int Utf16CodePageOfTexts = 1200;

std::string &LastFolderOf(TSession &session, const TTextFileKind &kind) {
  return session.Program.Folders[static_cast<size_t>(kind.Folder)];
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
  const std::string html = TIncludedPictures(kind.PicturesFolder).TakeObjects(*text);
  if (!ImportPage(page, FileUrl(*file), "\xEF\xBB\xBF" + html, session.Ask)) return {};
  return page.GetSource();
}

void ExportText(TSession &session, const TTextFileKind &kind, const std::string &caption, std::string_view text) {
  const auto file = session.Ask.AskFile(
      {.kinds = kind.Kinds, .start = LastFolderOf(session, kind), .save = true, .caption = caption});
  if (!file) return;
  LastFolderOf(session, kind) = FolderOf(*file);
  const std::string lines = Replace(Replace(text, "\r\n", "\n"), "\n", "\r\n");
  for (;;) {
    try {
      return WriteFile(*file, kind.IsHtml ? "\xEF\xBB\xBF" + lines
                                          : "\xFF\xFE" + EncodeText(lines + "\r\n", Utf16CodePageOfTexts));
    } catch (const EFileError &) {
      if (!ConfirmAct(session.Ask, LocFormat("qsWriteToDiskError", "-> " + FileNameOf(*file)), "qsRetry")) return;
    }
  }
}
