// The message as one recipient gets it, for who wants to look at it: a browser, a mail program, a report, the preview of a
// link. However it is shown, nobody has opened it, clicked or unsubscribed by that: nothing in it is followed.
//
//   const TPersonalMessage message(session, row);
//   BrowseUrl(message.SavePage(folder, "preview"));
//
// It holds copies of all it needs but the pictures, so a worker may keep it.
#pragma once
#include "data/Row.h"
#include "exchange/PageFiles.h"
#include "message/MessageSnapshot.h"
#include <string>
#include <vector>

class TSession;

class TPersonalMessage {
public:
  /// Without a row the fields are empty. `purpose` may be a picture of the page, where they stay as they are written.
  TPersonalMessage(TSession &session, const TRow &row, BuildPurpose purpose = BuildPurpose::Preview);

  bool HasHtml() const { return message_.HasHtml; }

  // With `html` false, or without HTML, each gives the text version.
  // Each throws EMissingFile and EForeignFile, and saving also EFileError.

  /// An address of the message with the recipient's values in its fields.
  std::string Fill(const std::string &address) const;
  /// The text version, UTF-8.
  std::string Text() const;
  using TPage = TPageFiles;
  /// The page, UTF-8, where nothing runs. It names its pictures by `pictures` and the names of its files,
  /// also those of the web that the campaign has a copy of.
  TPage Page(const std::string &pictures, bool html = true) const;
  /// "<name>.html" in the folder, with its pictures in "<name>_files/" beside it, which hold nothing else afterwards.
  /// Returns the path of the page.
  std::string SavePage(const std::string &folder, const std::string &name, bool html = true) const;
  /// The page as one file with its pictures, as some browsers open it (".mhtml").
  std::string WebArchive() const;
  /// The mail (".eml").
  std::string Mail(bool html = true) const;
  /// The mail to read letter by letter, with all its header lines: it is not to be opened as a mail.
  std::string Source(bool html = true) const;

private:
  TMessageSnapshot Unfollowed() const;
  std::string Build(TMessageSnapshot message, bool html) const;
  TMessageSnapshot message_;
  std::vector<std::string> fields_;
  int row_ = -1;
};
