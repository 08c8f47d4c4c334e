// A received message taken apart. Whatever the nesting of its multiparts, Parts is a flat list of what they
// hold, in order; a message that is no multipart is its own only part. Parsing never fails, whatever comes.
//
//   TBlockMsg message;
//   message.Parse(buffer);   // writes into the buffer, which must outlive the message or its next Clear
//   message.GetTextBlock();  // in Windows-1252
#pragma once
#include "engine/scoring/mime/BlockPart.h"
#include "engine/scoring/mime/Dsn.h"
#include "engine/scoring/mime/MimeProfile.h"
#include <memory>
#include <vector>

class TBlockMsg : public TBlockPart {
public:
  std::vector<TBlockPart *> Parts;
  std::vector<TBlockPart *> Attachments; // those of Parts sent as attachment or inline
  TBlockPart *HtmlPart = nullptr;
  TBlockPart *TextPart = nullptr;
  TBlockPart *ReturnedPart = nullptr; // returned mail: the original, sent along as "message.txt"
  TDsn Dsn;
  TBlockList ContentTypes; // of every part, multiparts and the message included

  explicit TBlockMsg(TMimeProfile profile = ScoringMail) : TBlockPart(this), Profile(profile) {}

  const TMimeProfile Profile;

  void Clear();
  /// Does nothing until Clear when a message was parsed.
  void Parse(TBlock message);

  int GetPartCount() const { return static_cast<int>(Parts.size()); }
  TBlockPart *GetPart(int index) const { return Get(Parts, index); }
  int GetAttachmentCount() const { return static_cast<int>(Attachments.size()); }
  TBlockPart *GetAttachment(int index) const { return Get(Attachments, index); }
  TBlock GetHtmlBlock() const { return HtmlPart ? HtmlPart->DecodeContent() : TBlock(); }
  TBlock GetTextBlock() const { return TextPart ? TextPart->DecodeContent() : TBlock(); }

private:
  friend class TBlockPart;
  static TBlockPart *Get(const std::vector<TBlockPart *> &list, int index) {
    return index >= 0 && index < static_cast<int>(list.size()) ? list[static_cast<size_t>(index)] : nullptr;
  }
  TBlockPart *NewPart(int depth);
  void FreePart(TBlockPart *part);
  template <class TTest> TBlockPart *FindPart(TTest test) const;
  void PartLocate();
  void FindTextParts();
  void FindReturnedPart();
  void CheckTextIsHtml();
  void ParseReport();

  std::vector<std::unique_ptr<TBlockPart>> pool_; // every part ever made; the next message reuses them
  std::vector<TBlockPart *> free_;
};
