/*
 * Turns the figures of a session into one form post and reads the answer. WrittenSend sums up how
 * many have the message by now, StatisticsForm puts that behind the figures of session and
 * campaign, and StatisticsRequest wraps the text for the service. ReadStatisticsAnswer takes the
 * campaign's id out of the reply. Nothing here posts or changes the campaign: both are left to the
 * caller.
 */
#include "sending/StatisticsPost.h"
#include "base/Paths.h"
#include "base/Utf8.h"
#include "engine/blocks/BlockSearch.h"
#include "sending/PlannedSend.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include "shared/Urls.h"
#include "shared/Version.h"
#include <algorithm>
#include <ctime>
#include <sstream>

namespace {

constexpr int LongestName = 256; // characters

class TForm {
public:
  // Only values are escaped, so a name must be fit for a form as it stands.
  void Add(std::string_view name, std::string_view value) {
    text_ += (text_.empty() ? "" : "&") + std::string(name) + "=" + UrlStr(value);
  }
  // Takes bools too: true is sent as 1, false as 0.
  void Add(std::string_view name, int64_t value) { Add(name, std::to_string(value)); }
  const std::string &Text() const { return text_; }

private:
  std::string text_;
};

std::string Shortened(std::string_view text) {
  const char *at = text.data(), *const end = at + text.size();
  // Steps by characters, not bytes, so that none is cut in two: 256 of two bytes each leave 512
  // bytes.
  for (int i = 0; i < LongestName && at < end; ++i) NextCharacter(at, end);
  return {text.data(), at};
}

int WordCount(std::string_view text) { return BlockWordCount({text.data(), static_cast<int32_t>(text.size())}); }

int HtmlWordCount(std::string_view html) {
  std::string text;
  for (size_t at = 0; at < html.size();) {
    const size_t tag = std::min(html.find('<', at), html.size());
    // The blank stands for the tag, so words on both sides of a line break stay apart. A tag that
    // is never closed ends the text; the contents of style elements are counted as well.
    text.append(html.substr(at, tag - at)) += ' ';
    const size_t end = html.find('>', tag);
    at = end == html.npos ? html.size() : end + 1;
  }
  return WordCount(text);
}

} // namespace

std::optional<TWrittenSend> WrittenSend(const TSession &session, const TSendNumbers &numbers) {
  const TCampaign &campaign = session.Campaign;
  // Without a result the form lacks all four fields about the record.
  if (numbers.IsTest || !campaign.Record) return std::nullopt;
  const int people = campaign.Reached.Count();
  return TWrittenSend{.Send = {campaign.Id, SizeOfRecord(campaign.RecordPlaces()), people, std::time(nullptr)},
                      .Message = people > 0 ? ServiceNameOfMessage(session) : ""};
}

std::string StatisticsForm(const TSession &session, const TSendNumbers &numbers, int delivered, SendMode engine,
                           const std::optional<TWrittenSend> &written) {
  const TCampaign &campaign = session.Campaign;
  const TCampaignPreferences &preferences = campaign.Preferences;
  const TMessageContent &content = campaign.Content;
  // A test is told as not split whatever the settings say: "split" and "splitcount" are both 0
  // then.
  const bool isSplit = !numbers.IsTest && preferences.MaxCount != 0;
  TForm form;
  form.Add("version", VersionDigits());
  form.Add("StatID", preferences.StatId);
  form.Add("okcount", delivered);
  form.Add("usbkind", preferences.Tracking.UnsubscribeKind);
  form.Add("split", isSplit);
  form.Add("splitcount", isSplit ? preferences.MaxCount : 0);
  form.Add("mode", !numbers.IsTest);
  form.Add("sendprotocol", static_cast<int>(engine));
  form.Add("nbdest", numbers.TotalDest);
  form.Add("nbdestcmp", numbers.TotalCampaign);
  form.Add("nbgenscmp", numbers.Generics);
  form.Add("nbtrapscmp", numbers.Traps);
  form.Add("msgsize", numbers.MessageSize);
  form.Add("nbLinks", static_cast<int64_t>(content.ContentLinks().size()));
  // While tracking is off the number is 0, however the links are set.
  form.Add("nbtrackedLinks", content.TrackingActive ? content.Links.GetTrackedLinksActiveCount(false) : 0);
  form.Add("newLinks", engine != SendMode::Relay);
  form.Add("nbimages", static_cast<int64_t>(content.ObjList().size()));
  form.Add("nbembedimages", static_cast<int64_t>(content.EmbedList().size()));
  form.Add("nbattachments", static_cast<int64_t>(content.Attachments.size()));
  form.Add("subjectnbchars", static_cast<int64_t>(content.HeaderInfos.Subject.size()));
  form.Add("subject", Shortened(content.HeaderInfos.Subject));
  form.Add("campaignfolder", Shortened(LastFolder(campaign.Folder)));
  form.Add("htmlwords", HtmlWordCount(content.GetSource()));
  form.Add("textwords", WordCount(content.GetText()));
  form.Add("ROUTID", preferences.Routing.Use ? session.Account.RoutID : "");
  form.Add("TRKID", preferences.Tracking.Id);
  if (written) {
    form.Add("record", written->Send.Record);
    form.Add("recordsize", written->Send.Size);
    form.Add("recordpeople", written->Send.People);
    // Left out when nobody was reached, for WrittenSend gives no name then.
    if (!written->Message.empty()) form.Add("message", written->Message);
  }
  return form.Text();
}

std::optional<std::string> ReadStatisticsAnswer(const TTrackingAnswer &answer) {
  constexpr std::string_view name = "statid=", end = "\r\n";
  const std::string &text = answer.AnswerText;
  if (answer.Result != TrackingResult::Done || answer.LastStatus != 200) return std::nullopt;
  // The line end shows that the answer came whole: an id that was cut short isn't taken.
  if (!BeginsNoCase(text, name) || !text.ends_with(end)) return std::nullopt;
  // Trimmed before it is decoded, so that an encoded line break at the end, "%0A", reaches the
  // check below instead of being dropped unseen. An empty id passes.
  const std::string id = HTTPDecode(Trim(std::string_view(text).substr(name.size())));
  // It goes into the campaign's settings and back into addresses.
  return TrimCtrlChars(id) == id ? std::optional(id) : std::nullopt;
}

THttpPostInfos StatisticsRequest(const std::string &form) {
  const TUrlParts server = TServiceInfos::Load().NewSession;
  // The stream holds its own copy of the form, so the caller's string may go before the body is
  // read.
  return {.Host = server.Host,
          .Port = server.Port,
          .Referrer = "QVPOST",
          .Path = server.Path,
          .Headers = "Content-Type: application/x-www-form-urlencoded\r\n",
          .Body = std::make_shared<std::istringstream>(form),
          .Secure = server.Secure};
}
