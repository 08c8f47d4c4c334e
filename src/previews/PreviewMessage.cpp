/*
 * Picks one reader and sends the message, built for that reader alone, to the routing platform.
 * GetPreviewLine reads the session and returns copies, and Submit works only with what its struct
 * holds, so the upload needs no session. Submit writes the recipient line, builds the mail file,
 * zips it with the job description and hands over the archive, in that order, since each step uses
 * what the one before it left.
 */
#include "previews/PreviewMessage.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "message/DataLines.h"
#include "message/MsgBuilder.h"
#include "sending/GivenMessage.h"
#include "sending/RecipientWalk.h"
#include "session/Session.h"
#include "shared/Archive.h"
#include "shared/DebugStore.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "shared/Version.h"
#include "shared/WorkFolder.h"

// If the chosen row has index 4 and no good address, index 5 is tried next, and its RowIndex is 6.
// A negative start skips the loop and leads straight to the test address.
TPreviewReader GetPreviewLine(const TSession &session, const TRow &chosen) {
  const TDataList &list = session.Campaign.Recipients;
  const int email = list.GetFieldByContent(ContentKind::Email);
  for (int i = chosen ? list.IndexOf(chosen) : 0; i >= 0 && i < list.GetCount(); ++i) {
    const TRow row = list.Get(i);
    if (!IsEmail(Trim(row.GetField(email)))) continue;
    // Such a row ends the search: later rows aren't tried, and the test address is used.
    if (TellsWhoReads(session, row)) break; // the service fetches its pictures
    std::vector<std::string_view> fields;
    row.GetFields(fields);
    return {{fields.begin(), fields.end()}, i + 1};
  }
  const TTestAddresses tests(session.Campaign.Preferences.TestEmails);
  TPreviewReader reader;
  // The address has to stand in its own column: email column 3 gives four fields, of which the
  // first three are empty. A negative column counts as 0 and gives one field.
  reader.Fields.resize(static_cast<size_t>(std::max(email, 0)) + 1);
  reader.Fields.back() = tests.Items().empty() ? Loc("~previewaddress") : tests.Items().front();
  return reader;
}

bool TPreviewMessage::Submit(const std::string &id, TRoutingPlatform &platform,
                             const TRoutingPlatform::TOnProgress &onProgress, const std::stop_token &stop) {
  // Has to be set before the builder is made from Message.
  Message.Tracking.RenderingSession = id;
  const TWorkFolder work;
  const std::string recipients = work / "Recipients.txt", file = work / "PowerMTA.eml", archive = work / "upload.zip";
  TMsgBuilder builder(Message, {.Html = Message.HasHtml, .RecipientsFile = recipients});
  // Uses the builder's campaign and usage, so the header and the one data line fit the message
  // being built.
  const TDataLines lines(builder.Campaign(), builder.Usage(), '\t');
  const std::vector<std::string_view> fields(Reader.Fields.begin(), Reader.Fields.end());
  std::string line;
  lines.Getline({fields, Reader.RowIndex}, line);
  const std::string stream = lines.GetFirstLine() + "\r\n" + line + "\r\n";
  WriteFile(recipients, stream);
  TDebugStore record(ApplicationData);
  record.MemDataForDebugIfNecessary("preview");
  record.AddStream("streamrecipients.txt", stream);
  builder.SaveToFile(file);
  CompressStreams(archive, {{.name = "PowerMTA.eml", .file = file}, {.name = "!Infos.txt", .content = JobDescription}});
  // MsgSize is the size of the mail file before zipping, so SaveToFile has to be done by now.
  const TJobFields about = {{"RoutingCmpID", id},
                            {"NbRecipients", "1"},
                            {"MsgSize", std::to_string(FileSize(file))},
                            {"Ver", ProductVersion() + "." + std::to_string(ProgramVersion.Build)},
                            {"Mode", "preview"},
                            {"Authenticated", Authenticated ? "1" : "0"}};
  const bool isThere =
      platform.Submit({.Id = id, .File = archive, .Name = "upload.zip", .Fields = about}, onProgress, stop);
  record.StoreDataForDebugIfNecessary(isThere);
  return isThere;
}
