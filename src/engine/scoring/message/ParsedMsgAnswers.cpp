// Quoted answers and other ends of a text that say nothing about the message itself.
#include "engine/blocks/BlockSearch.h"
#include "engine/hashing/BlockRegex.h"
#include "engine/scoring/message/ParsedMsg.h"

namespace {

/// Visits the places of a text that begin with dashes, each with what follows them.
class TDashWalk {
public:
  TDashWalk(TBlock body, std::string_view firstMark) : body_(body) { Find(0, firstMark); }

  bool AtEnd() const { return place_ == std::string_view::npos; }
  int32_t Place() const { return static_cast<int32_t>(place_); }

  /// As much as an introduction of an answer may be long.
  TBlock Following() const {
    constexpr size_t longest = 1'000;
    return body_.View().substr(std::min(text_, body_.View().size()), longest);
  }
  /// On the next line. Dashes that lead to the same text are passed over.
  void Next() {
    const std::string_view body = body_.View();
    const size_t line = std::min(body.find('\n', place_), body.size());
    Find(std::max(line, text_), "----");
  }

private:
  void Find(size_t from, std::string_view mark) {
    constexpr std::string_view skipped("-\x01\x02\x03\x04\x05\x06\x07\x08\t\n\x0B\x0C\r\x0E\x0F\x10\x11\x12\x13\x14"
                                       "\x15\x16\x17\x18\x19\x1A\x1B\x1C\x1D\x1E\x1F ");
    place_ = body_.View().find(mark, from);
    if (!AtEnd()) text_ = std::min(body_.View().find_first_not_of(skipped, place_), body_.View().size());
  }

  TBlock body_;
  size_t place_ = 0, text_ = 0;
};

/// "Shop <shop@...> wrote:" and the like, which need no dashes.
bool CutComment(const TLsDico &dico, TBlock &body) {
  const TLsLine *line = dico.MatchRegex("BodyComment", body);
  if (!line) return false;
  TRegExpr pattern = NewRegex(dico.LineStringBlock(line).View());
  if (!pattern.ExecInPlace(body)) return false;
  body.Len = pattern.MatchPos(0) - 1;
  return true;
}

} // namespace

bool TParsedMsg::RemoveAnswers(TBlock &body, int32_t &weight) const {
  constexpr int mostPlaces = 1'000;
  weight = 0;
  if (!Dico || !Dico->IsLoaded() || IsEmptyBlock(body)) return false;
  bool removed = false;
  int32_t cut = -1;
  TDashWalk answer(body, "----");
  for (int i = 0; i < mostPlaces && !answer.AtEnd(); ++i, answer.Next()) {
    const TLsLine *line = Dico->MatchRegex("BodyAnswers", answer.Following());
    if (!line) continue;
    weight += line->Score;
    if (cut < 0) cut = answer.Place();
  }
  if (weight >= 1 && cut >= 1) {
    body.Len = cut;
    removed = true;
  }
  TDashWalk useless(body, "---");
  for (int i = 0; i < mostPlaces && !useless.AtEnd(); ++i, useless.Next()) {
    if (!Dico->MatchRegex("BodyUseless", useless.Following())) continue;
    body.Len = useless.Place();
    removed = true;
    break;
  }
  return CutComment(*Dico, body) || removed;
}
