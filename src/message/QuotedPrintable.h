// Quoted-printable text of message bodies: lines of at most 76 characters, no "=XX" cut by a line's end, no
// blank at a line's end, a line never begins with ".". How a text is written depends on what stands before it
// only through the place in the line and a blank that still waits, so that a text that is the same for all
// recipients is encoded once for each such state.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct TQpState {
  uint8_t Column = 0;
  bool Blank = false; // read but not written: a blank at a line's end is encoded
  static constexpr size_t Count = 2 * 76;
  size_t Index() const { return Column * 2u + Blank; }
  bool operator==(const TQpState &) const = default;
};

/// A part of a text that stays as it is, so that whoever fills in the fields still finds them.
struct TKeptSpan {
  size_t From, Length;
};

void AppendQuotedPrintable(std::string &out, TQpState &state, std::string_view bytes,
                           const std::vector<TKeptSpan> &kept = {});
/// Ends the text: writes what still waits.
void FinishQuotedPrintable(std::string &out, TQpState &state);
std::string QuotedPrintable(std::string_view bytes, const std::vector<TKeptSpan> &kept = {});

/// A text that is the same in many messages, whatever stands before it. Not for two threads at once.
class TQpRun {
public:
  explicit TQpRun(std::string bytes);
  /// Adds the encoded text to `pieces`; the views live as long as the run.
  void AppendTo(std::vector<std::string_view> &pieces, TQpState &state) const;

private:
  struct TVariant {
    std::string text;
    TQpState end;
  };
  std::string head_; // up to its first line end; the rest doesn't depend on the state
  bool hasTail_ = false;
  TVariant tail_;
  mutable std::array<std::unique_ptr<TVariant>, TQpState::Count> heads_;
};
