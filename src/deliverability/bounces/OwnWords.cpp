#include "deliverability/bounces/OwnWords.h"
#include "deliverability/bounces/MailAddresses.h"
#include "engine/scoring/reading/HtmlContext.h"
#include "shared/Charsets.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <cctype>
#include <memory>
#include <set>
#include <utility>
#include <vector>

namespace {

/// Quotes of HTML as a line that begins as those of plain text do.
std::string WithMarkedQuotes(std::string_view html) {
  constexpr std::string_view name = "blockquote";
  std::string marked;
  int depth = 0;
  size_t done = 0;
  for (size_t at = 0; (at = PosFromNoCase(name, html, at)) != html.npos; at += name.size()) {
    const bool begins = html.substr(0, at).ends_with('<'), ends = html.substr(0, at).ends_with("</");
    if (begins && depth++ == 0) marked.append(html.substr(done, at - 1 - done)).append("<br>&gt;<br");
    if (ends && depth > 0 && --depth == 0) done = at + name.size(); // its ">" ends the line's tag
  }
  return depth > 0 ? marked + ">" : marked.append(html.substr(done));
}

/// Some write above a picture and below it.
std::string OtherTexts(const TParsedMsg &msg) {
  std::string text;
  for (TBlockPart *part : msg.Mime.Parts)
    if (part != msg.Mime.TextPart && EqualNoCase(part->MimeType.View(), "text/plain") &&
        !BeginsNoCase(part->Disposition.View(), "attachment"))
      text.append("\r\n").append(part->DecodeContent().View());
  return text;
}

std::string ShownText(const TParsedMsg &msg) {
  if (msg.Mime.TextPart && !TrimView(msg.PlainText).empty()) return std::string(msg.PlainText) + OtherTexts(msg);
  std::string html = WithMarkedQuotes(msg.HtmlText);
  const auto page = std::make_unique<THtmlContext>(ReturnedMail);
  LsHtmlparse(TBlock(html), *page, nullptr);
  return Replace(Replace(page->Text.Str(), "!%CID%!", ""), "!%IMG%!", ""); // a logo below the name
}

/// How mail programs name the fields of the mail that is answered.
bool IsFieldName(std::string_view name) {
  static const std::set<std::string, std::less<>> known{
      "from",      "sent",      "date",       "to",         "cc",      "subject", "von",     "gesendet",   "datum",
      "an",        "betreff",   "de",         "envoyé",     "à",       "objet",   "enviado", "enviado el", "fecha",
      "para",      "asunto",    "da",         "inviato",    "data",    "a",       "oggetto", "van",        "aan",
      "onderwerp", "verzonden", "enviado em", "enviada em", "assunto", "fra",     "sendt",   "til",        "emne",
      "från",      "skickat",   "till",       "ämne",       "od",      "do",      "temat"};
  return known.contains(name);
}

/// "-- but please take me off your list" is no signature, as "-- Anna Berg, Lyon" is.
bool IsSaying(std::string_view line) {
  constexpr int fewest = 4; // words
  const size_t begin = std::min(line.find_first_not_of("-_ "), line.size());
  const std::vector<std::string> words = ParseTokens(std::string(line.substr(begin)), " ");
  return std::ranges::count_if(words, [](const std::string &word) { return LowerText(word) == word; }) >= fewest;
}

bool IsPostscript(std::string_view line) {
  return std::ranges::any_of(std::array{"PS", "P.S.", "P. S.", "P.D.", "PD", "NB"}, [&](std::string_view mark) {
    return line.starts_with(mark) && line.size() > mark.size() &&
           !std::isalnum(static_cast<unsigned char>(line[mark.size()]));
  });
}

class TReply {
public:
  explicit TReply(const std::string &text) {
    for (const std::string &line : StringToList(Replace(text, "\u00a0", " "), '\n')) lines_.push_back(Trim(line));
  }

  TOwnWords OwnWords() const {
    std::vector<std::string> words, beside;
    std::string rule; // above the first words: those of a mail gateway, say, which warns of mails from outside
    bool isSignature = false, wasQuoted = false;
    for (size_t i = Next(0); i < lines_.size(); i = Next(i + 1)) {
      const std::string &line = lines_[i];
      const bool introduced = !std::exchange(wasQuoted, HasMark(i)) && !words.empty() && words.back().ends_with(':');
      if (wasQuoted) {
        if (introduced) words.pop_back(); // "... wrote:" without an address
        isSignature = false;
      } else if (i > 0 && HasMark(i - 1)) {
        words.push_back("> " + line);
      } else if (const size_t quote = BehindIntroduction(i); quote > i) {
        if (!HasMark(quote)) { // all that follows is the answered mail, most likely
          AddUnlikeQuote(quote, BehindSentence(i) == quote, beside);
          break;
        }
        i = quote - 1;
      } else if (isSignature && IsPostscript(line)) {
        isSignature = false;
        words.push_back(line);
      } else if (!IsSaying(line) && ((line.starts_with("--") && !line.starts_with("-->")) || line.starts_with("__"))) {
        if (words.empty()) rule = line;
        else isSignature = line != rule;
      } else if (!isSignature) {
        // A rule stands above the quote, in HTML behind the last word.
        if (std::string said = TrimRightChars(line, "-_ "); !said.empty()) words.push_back(std::move(said));
      } else beside.push_back(line);
    }
    return {Text(words), Text(beside)};
  }

  /// The mail below the first header that nothing marks as quoted.
  TForwardedWords Forwarded() const {
    static const std::set<std::string, std::less<>> senders{"from", "von", "de", "da", "van", "fra", "från", "od"};
    for (size_t i = 0; i < lines_.size(); ++i) {
      const size_t behind = BehindHeader(i);
      if (behind == 0) continue;
      TForwardedWords forwarded;
      for (size_t at = i; at < behind && forwarded.Who.empty(); ++at) {
        const std::string line = Trim(Replace(lines_[at], "*", ""));
        if (senders.contains(LowerText(TrimView(line.substr(0, line.find(':')))))) forwarded.Who = AddressWithin(line);
      }
      std::string rest;
      for (size_t at = behind; at < lines_.size(); ++at) rest += lines_[at] + "\n";
      forwarded.Words = TReply(rest).OwnWords().Words;
      return forwarded;
    }
    return {};
  }

  std::string Last(size_t letters) const {
    std::vector<std::string> last;
    size_t size = 0;
    for (size_t i = lines_.size(); i-- > 0 && size + lines_[i].size() <= letters;)
      if (!lines_[i].empty() && !HasMark(i)) {
        size += lines_[i].size();
        last.push_back(lines_[i]);
      }
    std::ranges::reverse(last);
    return Text(last);
  }

private:
  static std::string Text(const std::vector<std::string> &lines) {
    std::string text;
    for (const std::string &line : lines) text.append(text.empty() ? "" : "\n").append(line);
    return text;
  }
  /// "As I wrote to you on 5 May:" introduces his own words, and some write below the last link of what they answer.
  void AddUnlikeQuote(size_t first, bool hasSentence, std::vector<std::string> &lines) const {
    const size_t few = hasSentence ? 3 : 0;
    const auto hasLink = [](const std::string &line) { return line.find("://") != line.npos; };
    size_t behind = lines_.size();
    while (behind > first && !hasLink(lines_[behind - 1])) --behind;
    const size_t begin = std::min(first + few, lines_.size());
    for (size_t i = first; i < lines_.size(); ++i)
      if ((i < begin || (behind > first && i >= behind)) && !lines_[i].empty() && !hasLink(lines_[i]))
        lines.push_back(lines_[i]);
  }
  bool HasMark(size_t i) const { return i < lines_.size() && lines_[i].starts_with('>'); }
  /// The next line with something on it.
  size_t Next(size_t i) const {
    while (i < lines_.size() && lines_[i].empty()) ++i;
    return i;
  }
  size_t BehindIntroduction(size_t i) const {
    return std::max({BehindHeader(i), BehindForeignHeader(i), BehindSentence(i)});
  }

  /// Four lines "Word: ..." with an address and a year are the header of a mail in any language.
  size_t BehindForeignHeader(size_t first) const {
    constexpr size_t fields = 4, longestName = 24;
    std::string header;
    size_t i = first;
    for (size_t field = 0; field < fields; ++field, i = Next(i + 1)) {
      if (i >= lines_.size() || lines_[i].find(':') - 1 >= longestName) return 0; // also without one, or a name
      header += lines_[i];
    }
    return header.find('@') != header.npos && header.find("20") != header.npos ? i : 0;
  }

  /// "From: ...", "Sent: ...", "To: ...": 0 when no such lines begin there.
  size_t BehindHeader(size_t first) const {
    constexpr size_t longest = 12, least = 3; // lines, with empty ones and broken ones; fields
    std::set<std::string> names;
    size_t last = first;
    for (size_t i = first; i < std::min(first + longest, lines_.size()); ++i) {
      const std::string_view line = std::string_view(lines_[i]).substr(lines_[i].starts_with('*')); // bold
      const char end = i == first || line.find(':') != line.npos ? ':' : ' ';                       // "Subject News"
      const std::string name = LowerText(TrimView(line.substr(0, line.find(end))));
      if (line.find(end) != line.npos && IsFieldName(name) && names.insert(name).second) last = i;
      else if (i == first) return 0;
    }
    return names.size() < least ? 0 : Next(last + 1);
  }

  /// "On 5 Aug 2026 at 10:00, Shop <news@shop.example> wrote:" in any language, on up to three lines.
  size_t BehindSentence(size_t first) const {
    constexpr size_t longest = 3;
    const auto introduces = [](const std::string &text) {
      bool hasAddress = false, hasDate = false;
      for (const std::string &word : ParseTokens(text, " "))
        (word.find('@') == word.npos ? hasDate : hasAddress) |= word.find_first_of("0123456789@") != word.npos;
      return hasAddress && hasDate;
    };
    std::string text, later; // without the first line, which may be the writer's
    for (size_t i = first; i < std::min(first + longest, lines_.size()) && !lines_[i].empty(); ++i) {
      text += lines_[i] + " ";
      if (i > first) later += lines_[i] + " ";
      if (lines_[i].ends_with(':')) return introduces(text) && !introduces(later) ? Next(i + 1) : 0;
    }
    return 0;
  }

  std::vector<std::string> lines_;
};

} // namespace

static TReply ReplyOf(const TParsedMsg &msg) { return TReply(DecodeText(ShownText(msg), WindowsCodePage)); }

TOwnWords OwnWords(const TParsedMsg &msg) { return ReplyOf(msg).OwnWords(); }

TForwardedWords ForwardedWords(const TParsedMsg &msg) { return ReplyOf(msg).Forwarded(); }

std::string LastWords(const TParsedMsg &msg) {
  constexpr size_t few = 300;
  return ReplyOf(msg).Last(few);
}
