#include "message/QuotedPrintable.h"

namespace {

constexpr uint8_t LastColumn = 75;
constexpr char HexUpper[] = "0123456789ABCDEF";

void PutPlain(std::string &out, TQpState &state, char c) {
  out += c;
  if (++state.Column == LastColumn) {
    out += "=\r\n";
    state.Column = 0;
  }
}

void PutEncoded(std::string &out, TQpState &state, char c) {
  if (state.Column + 3 > LastColumn) {
    out += "=\r\n";
    state.Column = 0;
  }
  const auto byte = static_cast<unsigned char>(c);
  out += '=';
  out += HexUpper[byte >> 4];
  out += HexUpper[byte & 15];
  state.Column = static_cast<uint8_t>(state.Column + 3);
  if (state.Column == LastColumn) {
    out += "=\r\n";
    state.Column = 0;
  }
}

void PutBlank(std::string &out, TQpState &state) {
  if (!state.Blank) return;
  state.Blank = false;
  PutPlain(out, state, ' ');
}

void PutByte(std::string &out, TQpState &state, char c) {
  if (c == '\r') return;
  if (c == '\n') {
    if (state.Blank) PutEncoded(out, state, ' ');
    out += "\r\n";
    state = {};
    return;
  }
  PutBlank(out, state);
  if (c == ' ') state.Blank = true;
  else if (c < ' ' || c > '~' || c == '=' || (c == '.' && state.Column == 0)) PutEncoded(out, state, c);
  else PutPlain(out, state, c);
}

/// Fields are never cut: a field that doesn't fit begins a new line.
void PutKept(std::string &out, TQpState &state, std::string_view field) {
  PutBlank(out, state);
  if (state.Column + field.size() >= LastColumn && state.Column > 0) {
    out += "=\r\n";
    state.Column = 0;
  }
  out += field;
  state.Column = static_cast<uint8_t>(state.Column + field.size());
  if (field.size() >= LastColumn || state.Column >= LastColumn) {
    out += "=\r\n";
    state.Column = 0;
  }
}

} // namespace

void AppendQuotedPrintable(std::string &out, TQpState &state, std::string_view bytes,
                           const std::vector<TKeptSpan> &kept) {
  size_t at = 0;
  for (const auto &span : kept) {
    for (; at < span.From; ++at) PutByte(out, state, bytes[at]);
    PutKept(out, state, bytes.substr(span.From, span.Length));
    at = span.From + span.Length;
  }
  for (; at < bytes.size(); ++at) PutByte(out, state, bytes[at]);
}

void FinishQuotedPrintable(std::string &out, TQpState &state) {
  if (state.Blank) PutEncoded(out, state, ' ');
  state = {};
}

std::string QuotedPrintable(std::string_view bytes, const std::vector<TKeptSpan> &kept) {
  std::string out;
  out.reserve(bytes.size() + bytes.size() / 8);
  TQpState state;
  AppendQuotedPrintable(out, state, bytes, kept);
  FinishQuotedPrintable(out, state);
  return out;
}

TQpRun::TQpRun(std::string bytes) : head_(std::move(bytes)) {
  const size_t lineEnd = head_.find('\n');
  if (lineEnd == std::string::npos) return;
  hasTail_ = true;
  AppendQuotedPrintable(tail_.text, tail_.end, std::string_view(head_).substr(lineEnd + 1));
  head_.resize(lineEnd + 1);
}

void TQpRun::AppendTo(std::vector<std::string_view> &pieces, TQpState &state) const {
  auto &head = heads_[state.Index()];
  if (!head) {
    head = std::make_unique<TVariant>();
    head->end = state;
    AppendQuotedPrintable(head->text, head->end, head_);
  }
  if (!head->text.empty()) pieces.push_back(head->text);
  state = head->end;
  if (!hasTail_) return;
  if (!tail_.text.empty()) pieces.push_back(tail_.text);
  state = tail_.end;
}
