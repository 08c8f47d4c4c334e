// Writes a recipient's message into its pieces: small texts are collected into one, large ones that all messages
// share are passed on as they are.
#pragma once
#include "message/BuiltMessage.h"
#include "message/HtmlCharacters.h"
#include "message/MailLines.h"
#include "message/Template.h"
#include "shared/Charsets.h"
#include <string>
#include <string_view>
#include <vector>

// Pieces are complete only after a flush, at the latest in the destructor: read the message once
// the writer is gone. Large shared texts are kept as views and must outlive the message.
class TMessageWriter : public TTemplate::TSink {
public:
  TMessageWriter(TBuiltMessage &message, int codePage) : message_(message), codePage_(codePage) {}
  ~TMessageWriter() override { Flush(); }

  void Shared(std::string_view text) {
    if (text.size() < SmallText) {
      pending_ += text;
    } else {
      // What is pending was written earlier and must come first among the pieces.
      Flush();
      message_.pieces_.push_back(text);
    }
  }
  void Own(std::string_view text) { pending_ += text; }

  void BeginBody(bool eightBit, TextForm form) {
    eightBit_ = eightBit;
    form_ = form;
    state_ = {};
    lineLength_ = 0;
  }
  /// False when a line became too long for an 8-bit body.
  bool EndBody() {
    FinishQuotedPrintable(pending_, state_);
    return lineLength_ <= LongestMailLine;
  }

  /// What was written since a mark can be taken back.
  size_t Mark() {
    Flush();
    return message_.pieces_.size();
  }
  // Only right for a mark from Mark, whose flush has put all earlier text into the pieces; what is
  // pending now came later.
  void Rewind(size_t mark) {
    pending_.clear();
    message_.pieces_.resize(mark);
  }

  void Literal(const TLiteral &literal) override {
    if (eightBit_) {
      CountLines(literal.EightBit);
      return Shared(literal.EightBit);
    }
    runs_.clear();
    literal.Quoted->AppendTo(runs_, state_);
    for (auto run : runs_) Shared(run);
  }

  void Value(std::string_view text) override {
    if (codePage_ == Utf8CodePage) Bytes(text);
    else Bytes(form_ == TextForm::Html ? EncodeHtml(text, codePage_) : EncodeText(text, codePage_));
  }

private:
  static constexpr size_t SmallText = 256;

  void Bytes(std::string_view bytes) {
    if (!eightBit_) return AppendQuotedPrintable(pending_, state_, bytes);
    const std::string lines = WithLineEnds(bytes);
    CountLines(lines);
    pending_ += lines;
  }

  void CountLines(std::string_view text) {
    if (lineLength_ > LongestMailLine) return;
    for (size_t end = text.find('\n'); end != std::string_view::npos; end = text.find('\n')) {
      // `end` counts the CR too, hence the one more: a line of 998 characters has its LF at 999
      // and passes.
      if (lineLength_ + end > LongestMailLine + 1) {
        // This value stays until the next BeginBody, since CountLines returns at once from now on;
        // EndBody then tells of the long line.
        lineLength_ = LongestMailLine + 1;
        return;
      }
      lineLength_ = 0;
      text.remove_prefix(end + 1);
    }
    lineLength_ += text.size();
  }

  void Flush() {
    if (!pending_.empty()) message_.pieces_.push_back(message_.Keep(pending_));
    pending_.clear();
  }

  TBuiltMessage &message_;
  const int codePage_;
  bool eightBit_ = false;
  TextForm form_ = TextForm::Plain;
  TQpState state_;
  size_t lineLength_ = 0;
  std::string pending_;
  std::vector<std::string_view> runs_;
};
