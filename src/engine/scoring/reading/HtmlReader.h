// Runs once through an HTML text and fills a context.
#pragma once
#include "engine/scoring/reading/HtmlContext.h"
#include <unordered_set>

class THtmlReader {
public:
  THtmlReader(TBlock source, THtmlContext &context, TLsDico *dico);
  void Read();

private:
  using TFlag = THtmlContext;

  // The link that is open
  struct TLinkContext {
    TBlock Url, Img, TextBefore;
    int32_t TextStart = 0;
  };

  void DoItem();
  void EndParsing();

  // Text (HtmlReader.cpp)
  void DoText();
  bool IsTiny(TBlock text) const;
  void WriteText(TBlock text);
  void WriteTinyMark(TBlock text);
  void CountInvisible(TBlock text);
  void AddShownDomains(TBlock text);
  void AddHiddenDomains();
  void WritePending();
  void DecodeCharset();
  TBlock LastText() const { return out_.From(lastTextStart_); }

  // Links
  void OpenAnchor();
  void CloseAnchor();
  void AddTextLink(TBlock text);
  void AddLetter(TBlock letter);

  // Tags (HtmlReaderTags.cpp)
  struct TAddressTag;
  static const TAddressTag addressTags[5];
  void DoStartTag();
  void DoOtherTag();
  void DoEndTag();
  void DoTagProperties();
  void DoBody();
  void DoImage();
  void CountImage(bool isLinked);
  void AddImageSize();
  void DoComment();
  void DoTitle();
  void ParseMeta();
  void ParseBackgroundImg();
  void AddUrlParam(const TAddressTag &tag);
  bool ParseURL(std::string_view name, TBlock &url);
  bool DetectHideUrl(std::string_view allowedNames, TBlock url) const;

  // What a tag sets and holds
  TTagParam NewElement(bool withBackground, std::string_view colorParam = {}, std::string_view sizeParam = {});
  void PushTag(std::string_view colorParam = {}, std::string_view sizeParam = {});
  void PushTable();
  bool Param(std::string_view name, TBlock &value) const;
  void AddParamText(std::string_view name, TBlockList &list);
  void ReadParams();
  void AddTag();
  void AddTagParams();
  void AddParamValue(std::string_view prefix, TBlock name, TBlock value);

  THtmlContext &context_;
  TTextBuffer &out_;
  THtmlStack &stack_;
  TLsDico *dico_;
  const bool plainLinks_, hidesInLinks_;
  TBlock rest_;
  THtmlItemRec item_;
  bool hasParams_ = false; // the item is a start tag with parameters

  TLinkContext link_;
  int32_t lastTextStart_ = 0; // of the text since the last link was closed
  uint8_t prevFontSize_ = 16; // of the last text written
  int32_t bodyTextColor_ = 0, bodyLinkColor_ = 255;
  size_t joinedLength_ = 0, pendingLetters_ = 0; // single letters of link texts: in whole words, and since then
  std::unordered_set<std::string_view> tagHash_;
  std::string key_;
};
