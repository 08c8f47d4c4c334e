#include "exchange/PageFiles.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "exchange/NewFolder.h"
#include "shared/FileTrees.h"
#include "shared/Strings.h"
#include "shared/Urls.h"

void TPageFiles::Save(const std::string &page, const std::string &folder) const {
  ForcePath(FolderOf(page));
  if (Pictures.empty()) {
    DelTree(folder);
  } else {
    TNewFolder files(folder);
    for (const TPicture &picture : Pictures) CopyFile(picture.File, files.Path() + picture.Name);
    files.TakePlace();
  }
  WriteFile(page, Html);
}

std::string FolderInPage(const std::string &folder) { return HTTPEncode(LastFolder(folder)) + "/"; }

std::string WithHead(std::string_view html, std::string_view tags) {
  // The document type must stay first, and what follows it belongs to the head.
  size_t at = 0;
  for (;;) {
    while (at < html.size() && static_cast<unsigned char>(html[at]) <= ' ') ++at;
    const std::string_view rest = html.substr(at);
    const std::string_view end = rest.starts_with("<!--") ? "-->" : BeginsNoCase(rest, "<!doctype") ? ">" : "";
    const size_t found = end.empty() ? std::string_view::npos : rest.find(end);
    // Browsers end a comment there, too: nothing of the page may come before its rules.
    if (found == std::string_view::npos || rest.substr(0, found).find("--!>") != std::string_view::npos) break;
    at += found + end.size();
  }
  return std::string(html.substr(0, at)) + std::string(tags) + std::string(html.substr(at));
}
