/*
 * Takes a "Received" field apart in two independent ways. TBlockReceived::Parse walks over the
 * value with NextAtom and, at each keyword, hands the clause gathered so far to SetBlockValue;
 * then ParseFromIp looks for an address in the From clause. BuildAdn reduces the same Value to a
 * signature through TReceivedSigner, which recurses into brackets and replaces words by the tokens
 * of WordToken. The clauses are views of the text passed in, so that buffer has to outlive them.
 * Parse clears Adn, so BuildAdn has to run after it.
 */
#include "engine/scoring/mime/BlockReceived.h"
#include "engine/blocks/BlockMatch.h"
#include "engine/blocks/BlockSearch.h"
#include "engine/regex/RegExpr.h"
#include <algorithm>
#include <iterator>

namespace {

// The values from rkFrom on are positions in Keywords and in the clause table of SetBlockValue, so
// all three must keep the same order.
enum TReceivedKeyword { rkNone = -1, rkFrom, rkBy, rkVia, rkWith, rkId, rkFor, rkDate, rkThrough };

struct TReceivedWord {
  std::string_view Word, Token;
};
constexpr TReceivedWord Keywords[] = {{"from", "from"}, {"by", "by"},   {"via", "via"}, {"with", "with"},
                                      {"id", "id"},     {"for", "for"}, {";", ";"},     {"through", "th"}};

constexpr std::string_view KnownWords[] = {
    "unknown",       "helo",    "ehlo",      "localhost", "smtp",    "http",     "esmtp",      "dsmtp",
    "lsmtp",         "postfix", "exim",      "qmail",     "version", "port",     "unverified", "authenticated",
    "envelope-from", "linux",   "microsoft", "exchange",  "windows", "internet", "sendmail",   "bits",
    "check",         "cipher",  "ipv6",      "negative",  "no",      "positive", "verify",     "web",
    "yes",           "user",    "as",        "server",    "www",     "hostfix"};

/// Comments within comments, brackets within quotes: what is deeper leaves no trace in the signature.
constexpr int MaxSignatureDepth = 32;

TReceivedKeyword FindKeyword(TBlock atom) {
  for (size_t i = 0; i < std::size(Keywords); ++i)
    if (BlockCompareStr(atom, Keywords[i].Word)) return static_cast<TReceivedKeyword>(i);
  return rkNone;
}

/// The length of "(...)" with all comments inside it; everything when it has no end.
int32_t CommentLength(TBlock text) {
  int depth = 0;
  for (int32_t i = 0; i < text.Len; ++i) {
    // An escaped bracket doesn't count. In "(a (b) c) d" the depth goes 1, 2, 1, 0 and the result
    // is 9.
    if (text.Ptr[i] == '\\') ++i;
    else if (text.Ptr[i] == '(') ++depth;
    else if (text.Ptr[i] == ')' && --depth == 0) return i + 1;
  }
  return text.Len;
}

/// Cuts "(...)", "[...]", "<...>" or a quoted string off the text and returns what stands between.
TBlock CutEnclosed(TBlock &text, char open) {
  TBlock inner;
  // Comments nest, so their end is found by counting; the other kinds end at the first closing
  // sign that isn't escaped.
  if (open == '(') {
    inner = TBlock(text.Ptr, CommentLength(text));
    OffsetBlock(text, inner.Len);
    OffsetBlock(inner, 1);
    if (inner.Len > 0 && inner.Ptr[inner.Len - 1] == ')') --inner.Len;
  } else {
    OffsetBlock(text, 1);
    BlockBeforeUnescapedChar(text, open == '[' ? ']' : open == '<' ? '>' : '"', '\\', inner, false);
  }
  return inner;
}

/// A mail program that names itself in a comment.
std::string_view ServerToken(TBlock comment) {
  struct TServer {
    std::string_view Token, Mark; // the mark is part of every match
    TRegExpr Pattern;
  };
  static const TServer servers[] = {
      {"$exc", "Microsoft ",
       TRegExpr(
           R"(^Microsoft (SMTPSVC(\(\d(\.\d+){3}\))?|MAPI|Exchange( Internet Mail Service Version \d(\.\d+){3})?))")},
      {"$lot", "Lotus Domino ", TRegExpr(R"(^Lotus Domino Release [0-9]\.[0-9]\.[0-9a-z]+$)")},
      {"$nst", "Netscape Messaging ", TRegExpr(R"(^Netscape Messaging Server [0-9]+\.[0-9]+$)")},
      {"$sm", "/", TRegExpr(R"([0-9]+\.[0-9]+\.[0-9]+\/[0-9]+\.[0-9]+\.[0-9]+)")},
      {"$sun", "Sun Java System ", TRegExpr(R"(Sun Java System Messaging Server.*\(built.*\)\))")},
  };
  constexpr int32_t longestServerName = 1000;
  // The search for the mark is a cheap test before the pattern runs. "Microsoft
  // SMTPSVC(6.0.3790.211)" passes both and gives "$exc".
  if (comment.Len <= longestServerName)
    for (const TServer &server : servers)
      if (comment.View().find(server.Mark) != std::string_view::npos && server.Pattern.Matches(comment))
        return server.Token;
  return {};
}

/// Drops a date at the start of the text.
bool SkipReceivedDate(TBlock &text) {
  static const TRegExpr::TProgram pattern = TRegExpr::Compile(
      "^((Mon|Tue|Wed|Thu|Fri|Sat|Sun), )?[0-9 ]{1,2} (Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec) [0-9]{4} "
      "[0-9]{2}:[0-9]{2}:[0-9]{2}( [+\\-][0-9]{4})?( \\((GMT|UT|EDT|EST|CDT|CET|CST|CEST|MDT|MST|PDT|PST)\\))?");
  // The longest form, such as "Mon, 01 Jan 2007 10:00:00 +0100 (CEST)", takes 38 characters, so
  // the limit cuts no date short.
  constexpr int32_t longestDate = 50;
  TRegExpr date(pattern);
  if (!date.ExecInPlace(TBlock(text.Ptr, std::min(text.Len, longestDate)))) return false;
  OffsetBlock(text, date.MatchLen(0));
  return true;
}

/// Does it hold a name, a dot and two letters?
bool HoldsHostName(TBlock word) {
  constexpr uint32_t letter = cbLower | cbUpper;
  std::string_view text = word.View();
  for (size_t dot = text.find('.'); dot != std::string_view::npos && dot + 2 < text.size();
       dot = text.find('.', dot + 1))
    if (dot > 0 &&
        (CharClassTable.Has(text[dot - 1], letter | cbDigit) || text[dot - 1] == '_' || text[dot - 1] == '-') &&
        CharClassTable.Has(text[dot + 1], letter) && CharClassTable.Has(text[dot + 2], letter))
      return true;
  return false;
}

// "b.example" has one dot and gives "dom"; "mx.b.example" has two and gives "host".
std::string_view HostToken(TBlock host) {
  if (BlockCompareStr(host, "localhost.localdomain")) return "lh.ld";
  if (BlockBeginByStr(host, "localhost.")) return "lh.dom";
  return BlockCharCount(host, '.') >= 2 ? "host" : "dom";
}

std::string_view WordToken(TBlock word) {
  constexpr uint32_t url = cbLower | cbUpper | cbDigit | cbUrlSpecial;
  if (TReceivedKeyword keyword = FindKeyword(word); keyword != rkNone) return Keywords[keyword].Token;
  if (IsBlockIpNumber(word) || IsBlockIpV6(word))
    return BlockBeginByStr(word, "192.168") || BlockCompareStr(word, "127.0.0.1") ? "LIP" : "IP";
  if (IsBlockEmail(word)) return "@";
  if (BlockBeginByStr(word, "http://") && BlockTestAllBitSet(word, url)) return "UR";
  if (HoldsHostName(word)) return HostToken(word);
  if (IsBlockNumeric(word, false, false)) return "NUM";
  auto known = std::find_if(std::begin(KnownWords), std::end(KnownWords),
                            [word](std::string_view name) { return BlockCompareStr(word, name); });
  return known == std::end(KnownWords) ? std::string_view() : *known;
}

/// Writes a signature token by token.
class TReceivedSigner {
public:
  explicit TReceivedSigner(int depth) : depth_(depth) {}

  std::string Sign(TBlock text, bool whole) {
    if (whole) return std::string(WordToken(text));
    // Each level of brackets is a recursive call with a signer of its own, so this limit also
    // bounds the use of the stack.
    if (depth_ > MaxSignatureDepth) return {};
    for (BlockLeftTrim(text); IsNotEmptyBlock(text); BlockLeftTrim(text)) SignNext(text);
    return std::move(signature_);
  }

private:
  void SignNext(TBlock &text) {
    switch (char c = text.Ptr[0]) {
    case ';':
      signature_ += ';';
      OffsetBlock(text, 1);
      // The date pattern is anchored to the start, so the blanks have to go first.
      BlockLeftTrim(text);
      if (SkipReceivedDate(text)) Append("DATE");
      break;
    case '=':
      signature_ += '=';
      OffsetBlock(text, 1);
      break;
    case '(': {
      TBlock comment = CutEnclosed(text, c);
      std::string_view server = ServerToken(comment);
      // The brackets are written even when nothing inside is recognised: "(foo)" gives "()".
      Append("(" + (server.empty() ? SignInner(comment, false) : std::string(server)) + ")");
      break;
    }
    case '[': Append("[" + SignInner(CutEnclosed(text, c), false) + "]"); break;
    case '<': Append("<" + SignInner(CutEnclosed(text, c), false) + ">"); break;
    case '"': Append("\"" + SignInner(CutEnclosed(text, c), true) + "\""); break;
    default: {
      TBlock word;
      // The trim and the other cases have already taken the stop characters, so the word has at
      // least one character and the loop in Sign gets ahead.
      BlockBeforeSetofChars(text, word, " (;=[", false);
      Append(WordToken(word));
    }
    }
  }

  std::string SignInner(TBlock text, bool whole) const { return TReceivedSigner(depth_ + 1).Sign(text, whole); }

  void Append(std::string_view token) {
    if (token.empty()) return;
    // No blank follows a sign that opens or separates: "helo" after "=" gives "=helo", after
    // "from" it gives "from helo".
    if (!signature_.empty() && std::string_view("=;\"([<").find(signature_.back()) == std::string_view::npos)
      signature_ += ' ';
    signature_ += token;
  }

  std::string signature_;
  int depth_;
};

} // namespace

std::string GetReceivedAdn(TBlock text, bool whole) { return TReceivedSigner(0).Sign(text, whole); }

// An empty result means that the text is used up. Dots and "@" are atoms of their own, so a host
// name comes in pieces, which Parse joins again.
TBlock TBlockReceived::NextAtom(TBlock &text) {
  BlockLeftTrim(text);
  if (IsEmptyBlock(text)) return TBlock();
  const TBlock start = text;
  TBlock atom(text.Ptr, 1);
  if (text.Ptr[0] == '(') {
    OffsetBlock(text, atom.Len = CommentLength(text));
  } else if (text.Ptr[0] == '"') {
    CutEnclosed(text, '"');
    // The atom keeps its quotes, so its length is all that was cut off, not the length of the
    // inner text.
    atom.Len = start.Len - text.Len;
  } else if (std::string_view(".,;<>@[").find(text.Ptr[0]) != std::string_view::npos) {
    OffsetBlock(text, 1);
  } else {
    BlockBeforeSetofChars(text, atom, "\t ,.;<>@[", false);
  }
  return atom;
}

void TBlockReceived::Parse(TBlock value) {
  Clear();
  BlockRightTrim(value);
  Value = value;
  TBlock rest = value;
  // Without a semicolon the date is found by its weekday and cut off the rest, or it would end up
  // in the last clause.
  if (BlockChrPos(value, ';') < 0) {
    static const TRegExpr::TProgram pattern = TRegExpr::Compile(
        "(Mon|Tue|Wed|Thu|Fri|Sat|Sun), [012][0-9]|3[01] (Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)");
    TRegExpr date(pattern);
    if (date.ExecInPlace(value)) {
      OffsetBlock(value, date.MatchPos(0) - 1);
      Date = value;
      rest.Len -= value.Len;
    }
  }
  const int32_t lastSemicolon = BlockLastCharPos(rest, ';');
  // Only the last semicolon starts the date; an earlier one stays part of its clause.
  const char *dateStart = lastSemicolon < 0 ? nullptr : rest.Ptr + lastSemicolon;
  int keyword = rkNone;
  TBlock clause;
  for (TBlock atom = NextAtom(rest); !IsEmptyBlock(atom); atom = NextAtom(rest)) {
    int next = FindKeyword(atom);
    if (next != rkNone && (next != rkDate || atom.Ptr == dateStart)) {
      SetBlockValue(keyword, clause);
      keyword = next;
      clause = TBlock();
    } else {
      if (IsEmptyBlock(clause)) clause = atom;
      clause.Len = static_cast<int32_t>(atom.Ptr + atom.Len - clause.Ptr);
    }
  }
  // No keyword follows the last clause, so it has to be stored here.
  SetBlockValue(keyword, clause);
  ParseFromIp();
}

void TBlockReceived::SetBlockValue(int keyword, TBlock value) {
  BlockTrim(value);
  if (keyword == rkNone) {
    LeadingText = LeadingText || (!IsEmptyBlock(value) && value.Ptr[0] != '(');
    return;
  }
  // "through" means the same as "via" and shares its field.
  TBlock *const clauses[] = {&From, &By, &Via, &With, &Id, &For, &Date, &Via};
  TBlock &clause = *clauses[keyword];
  // The first clause with content wins; a repeated keyword can't overwrite it.
  if (!IsEmptyBlock(clause)) return;
  clause = value;
  if (keyword == rkFor) BlockUnWrap(clause, '<', '>');
}

// Takes the first word of From that is an IP number once its brackets are off. FromIp stays empty
// when there is none.
void TBlockReceived::ParseFromIp() {
  TBlock rest = From, word, address;
  while (BlockFirstWhiteSpace(rest, word)) {
    BlockLeftTrimChars(word, "([");
    BlockBeforeSetofChars(word, address, ")]", false); // "([192.0.2.1]:4711"
    if (IsBlockIpNumber(address)) {
      FromIp = address;
      return;
    }
  }
}

void TBlockReceived::BuildAdn() { Adn = GetReceivedAdn(Value, false); }

bool TBlockReceived::isSmtpComment() const {
  if (BlockCompareStr(Value, "from not found")) return true;
  const bool onlyDate = IsEmptyBlock(From) && IsEmptyBlock(By) && IsEmptyBlock(With) && IsEmptyBlock(Id) &&
                        IsEmptyBlock(For) && !IsEmptyBlock(Date);
  // An example is "(qmail 4711 invoked by uid 0); 1 Jan 2007 10:00:00 -0000": the comment is a
  // single atom, so the "by" inside it sets no clause and only Date is filled.
  return onlyDate && BlockBeginByStr(Value, "(");
}
