// Campaigns and recipients of any text: the message has no line that a server could cut and no header that the
// campaign didn't write, and the mail parser reads from it what was written.
//
// The input: a byte of switches, then texts parted by U+001E.
#include "data/DataContents.h"
#include "engine/scoring/mime/BlockMsg.h"
#include "message/MailLines.h"
#include "message/MsgBuilder.h"
#include "shared/Strings.h"
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>

namespace {

// The order is shared: campaign.Columns and values follow it, and Filled uses the same index for a
// name and its value.
constexpr std::string_view Names[] = {"First", "Prénom", "Email"};

void Expect(bool holds, const char *what, std::string_view message) {
  if (holds) return;
  std::fprintf(stderr, "%s:\n%.*s\n", what, static_cast<int>(message.size()), message.data());
  // Ending the process is how the fuzzer learns of a failure and keeps the input that caused it.
  std::abort();
}

/// The column with the addresses has more than one name.
bool IsColumn(size_t column, std::string_view name) {
  return EqualNoCase(name, Names[column]) ||
         (Names[column] == "Email" && TDataContents::FromHeader(name) == ContentKind::Email);
}

/// Fields filled in the plainest way, for texts without links, comments and system variables.
std::string Filled(std::string_view text, const std::vector<std::string_view> &values) {
  std::string out;
  for (size_t at = 0; at < text.size();) {
    size_t length = 1;
    std::string_view piece = text.substr(at, 1);
    // Looks for either brace, so in {a{Email} the first one is followed by another opening brace
    // and stays text, while the second starts a field.
    const size_t end = text.find_first_of("{}", at + 1);
    const bool isField = text[at] == '{' && end != std::string_view::npos && text[end] == '}';
    for (size_t i = 0; isField && i < std::size(Names); ++i)
      if (IsColumn(i, text.substr(at + 1, end - at - 1))) {
        // The value goes straight to the result and isn't searched again, so a value that reads
        // {Email} stays as it is. An unknown name matches no column, and its brace is copied like
        // any other character.
        piece = values[i];
        length = end + 1 - at;
      }
    out += piece;
    at += length;
  }
  return out;
}

// False for texts that the builder may treat in ways Filled doesn't imitate. Those still go
// through CheckLines, but their content isn't compared.
bool IsPlain(std::string_view text) {
  return text.find_first_of("<(&$*\"'") == std::string_view::npos &&
         PosFromNoCase("ref_", text) == std::string_view::npos &&
         PosFromNoCase("://", text) == std::string_view::npos &&
         PosFromNoCase("mailto:", text) == std::string_view::npos;
}

/// Encoded words undone; what parts two of them doesn't count. Blanks are one.
std::string DecodeWords(std::string_view value) {
  std::string out;
  bool afterWord = false;
  for (size_t at = 0; at < value.size();) {
    // Only the Q form is undone. In =?UTF-8?Q?a=20b?= this is the position of ?Q?, and the text
    // starts 3 further on. Without a complete word the characters are copied as they are.
    const size_t text = value.substr(at).starts_with("=?") ? value.find("?Q?", at) : std::string_view::npos;
    const size_t end = text == std::string_view::npos ? text : value.find("?=", text + 3);
    if (end != std::string_view::npos) {
      // Blanks between two encoded words only fold the line. Underscores were turned into \x01 and
      // not into a blank, so a blank that belongs to the text survives this.
      if (afterWord) out.erase(out.find_last_not_of(' ') + 1);
      for (size_t i = text + 3; i < end; ++i) {
        if (value[i] == '=')
          out += static_cast<char>(std::strtol(std::string(value.substr(i + 1, 2)).c_str(), nullptr, 16));
        else out += value[i] == '_' ? '\x01' : value[i]; // a blank that counts
        // Skips the two hex digits just read: =E9 gives one byte.
        if (value[i] == '=') i += 2;
      }
      at = end + 2;
      afterWord = true;
      continue;
    }
    const bool blank = value[at] == ' ' || value[at] == '\t' || value[at] == '\r' || value[at] == '\n';
    // After ordinary text, the blanks before the next word are real ones and must stay.
    if (!blank) afterWord = false;
    out += blank ? ' ' : value[at];
    ++at;
  }
  return out;
}

// Brings both sides of the subject to one form, since folding may change the blanks: line ends and
// zeros go, and a run of blanks, tabs and \x01 becomes one blank.
std::string OneBlank(std::string_view text) {
  std::string out;
  for (char c : text) {
    if (c == '\0' || c == '\r' || c == '\n') continue;
    const bool blank = c == ' ' || c == '\t' || c == '\x01';
    if (!blank || !out.ends_with(' ')) out += blank ? ' ' : c;
  }
  return Trim(out);
}

void CheckLines(std::string_view message, bool eightBit) {
  // Without an empty line this is npos, and the whole message is then checked as header.
  const size_t headerEnd = message.find("\r\n\r\n");
  std::string seen;
  for (size_t at = 0; at < message.size();) {
    const size_t end = std::min(message.find('\n', at), message.size());
    const std::string_view line = message.substr(at, end - at + 1);
    Expect(end == message.size() || line.ends_with("\r\n"), "a line end alone", message);
    // Only the last two places may hold a carriage return. When there is none, find gives npos,
    // which is larger than any position.
    Expect(line.find('\r') >= line.size() - 2, "a carriage return alone", message);
    // The limit is for the text alone; the 2 are the line end.
    Expect(line.size() <= LongestMailLine + 2, "a long line", message);
    // A line that starts with a blank or a tab continues the header above and has no name.
    if (at < headerEnd && line[0] != '\t' && line[0] != ' ') {
      const std::string name(line.substr(0, line.find(':')));
      Expect((HeaderIndex(name) >= 0 || name.starts_with("Content-")) &&
                 seen.find("\n" + name + "\n") == std::string::npos,
             "a foreign header", message);
      // The line ends around the name keep a short one from being found in a longer one, as To in
      // Reply-To.
      seen += "\n" + name + "\n";
    }
    // 76 characters, the limit of quoted-printable, and the line end. A leading dot has a meaning
    // of its own in SMTP, so the builder has to encode it.
    if (at > headerEnd && !eightBit) Expect(line.size() <= 78 && line[0] != '.', "a bad line", message);
    at = end + 1;
  }
  Expect(message.find('\0') == std::string_view::npos, "a zero", message);
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  const auto isMark = [](uint8_t byte) { return byte >= 2 && byte <= 5; }; // the builder's own
  if (size == 0 || std::any_of(data + 1, data + size, isMark)) return 0;
  const uint8_t switches = data[0];
  std::vector<std::string> texts =
      StringToList(std::string_view(reinterpret_cast<const char *>(data + 1), size - 1), '\x1E');
  // Missing texts become empty ones, so that the indexes 0 to 7 exist for every input.
  texts.resize(8);
  for (auto &text : texts)
    if (!IsValidUtf8(text)) text = DecodeMixed(text);
  // References into the vector, which must not change its size from here on.
  const std::string &subject = texts[0], &body = texts[3], &first = texts[5], &second = texts[6], &email = texts[7];
  if (email.size() > 300) return 0;

  TMessageSnapshot campaign;
  campaign.Charset = switches & 1 ? "UTF-8" : "windows-1252";
  campaign.EightBitBodies = switches & 2;
  campaign.HasHtml = switches & 4;
  // The shift leaves five bits, among them the one tested below as 64: with switches at 64 alone,
  // 8 % 3 gives the mode 2.
  campaign.Mode = static_cast<SendMode>((switches >> 3) % 3);
  campaign.HeaderLines = {{"From", texts[1] + " <shop@x.fr>"}, {"To", texts[2] + " <{Email}>"}, {"Subject", subject}};
  campaign.Text = body;
  campaign.Html = texts[4];
  campaign.Columns = {{std::string(Names[0]), ContentKind::FirstName},
                      {std::string(Names[1]), ContentKind::LastName},
                      {std::string(Names[2]), ContentKind::Email}};
  // One reference whose text is fuzzed as well, used when First contains an a.
  campaign.References = std::make_shared<TReferences>(
      TReferences{{{"a", {{"1", second, false, {{true, "First", SeekKind::Contains, "a"}}}}}}});
  // A message as it is really sent, with a tracked link and a header that the builder fills in.
  if (switches & 64) {
    campaign.Purpose = BuildPurpose::Send;
    campaign.Tracking = {.Active = true, .CampaignId = "CID", .HitUrl = "http://hit/?"};
    campaign.Links.AddTrackedLink("http://a.fr/", true);
    campaign.HeaderLines.emplace_back("List-Unsubscribe", "{$List-Unsubscribe}");
  }
  // Views into texts, in the order of Names.
  const std::vector<std::string_view> values = {first, second, email};
  const TRecipient recipient{values, 1};
  const bool direct = campaign.Mode == SendMode::Direct;
  std::string message;
  try {
    // Other exceptions aren't caught below, so they end the run as a finding.
    message = TMsgBuilder(campaign).Text(direct ? &recipient : nullptr);
  } catch (const ELocalAddress &) {
    return 0; // people are told, and nothing leaves
  }
  if (!direct) return 0; // names of fields may be long, and stay whole
  CheckLines(message, campaign.EightBitBodies);

  // The parser gets the bytes of message itself; the comparisons and reports use this copy of what
  // was built.
  const std::string whole = message;
  const int codePage = GetCodepageFromCharset(campaign.Charset);
  // The parser leaves the bytes in the charset of the campaign, so the expected text is encoded to
  // the same one.
  TBlockMsg parsed({.ConvertCharsets = false});
  parsed.Parse(TBlock(message.data(), static_cast<int32_t>(message.size())));
  Expect(parsed.GetPartCount() == (campaign.HasHtml ? 2 : 1), "other parts", whole);
  // Fields are filled first and the result encoded afterwards, as texts and values are both UTF-8.
  const auto bytes = [&](std::string_view text) { return EncodeText(Filled(text, values), codePage); };
  if (IsPlain(body)) {
    const std::string content = Replace(parsed.GetPart(0)->DecodeContent().View(), std::string_view("\0", 1), "");
    // The parser drops the line ends of a part, and then takes a last soft line break for text.
    const auto text = [](std::string_view bytes) {
      while (!bytes.empty() && (bytes.back() == '=' || TrimView(bytes.substr(bytes.size() - 1)).empty()))
        bytes.remove_suffix(1);
      return Trim(bytes);
    };
    // Goes through the same trimming as the parsed text, so a body that really ends in = doesn't
    // count as a difference.
    const std::string expected = text(WithLineEnds(bytes(body)));
    // A tracked message also says where to unsubscribe.
    const std::string read = text(content).substr(0, switches & 64 ? expected.size() : std::string::npos);
    Expect(read == expected, "another text", expected + "\n--- is read from\n" + whole);
  }
  if (IsPlain(subject)) {
    // Searched in the header only, so a body with a line Subject: isn't mistaken for it. The 11
    // used below is the length of the line end and the name with its colon and blank.
    const size_t start = whole.substr(0, whole.find("\r\n\r\n")).find("\r\nSubject: ");
    const std::string value = start == std::string::npos
                                  ? ""
                                  : whole.substr(start + 11, whole.find("\r\nContent-Type", start + 2) - start - 11);
    const std::string expected = OneBlank(bytes(subject)), read = OneBlank(DecodeWords(value));
    // With the switch 64 there is a further header that the cut-out value may run into, so the
    // subject isn't compared then.
    Expect(switches & 64 || read == expected, "another subject", expected + "\n--- is read as\n" + read + "\n" + whole);
  }
  return 0;
}
