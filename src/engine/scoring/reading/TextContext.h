// What a plain text holds: the text without quote marks, and the addresses written in it.
#pragma once
#include "engine/scoring/mime/MimeProfile.h"
#include "engine/scoring/reading/LinkList.h"
#include "engine/scoring/reading/TextBuffer.h"

class TTextContext {
public:
  explicit TTextContext(TMimeProfile profile = ScoringMail) : Links(profile.PlainLinksOnly), profile_(profile) {}

  TBlock Text;
  bool StartsWithTag = false; // an HTML tag stands before any text
  TLinkList Links;
  TBlockList UnsubUrls, UnsubTexts; // links by which people leave a list, and the words before them
  int32_t TagCount = 0;
  int32_t UrlObfuscations = 0;

  void Clear();

private:
  friend class TTextReader;
  TMimeProfile profile_;
  TTextBuffer buffer_;
  TBlockList unsubWords_;
};

/// Returns the length of the text. What is found are views of the source, in which addresses are decoded in place,
/// and of the context's own text; both must last as long as the results are used.
int32_t LsTextParse(TBlock source, TTextContext &context, TLsDico *dico);
