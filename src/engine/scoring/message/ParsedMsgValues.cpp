// What the variables of the rule language stand for.
#include "engine/blocks/BlockSearch.h"
#include "engine/scoring/message/ParsedMsg.h"
#include <unordered_set>

namespace {

/// Takes values into a list, each text once whatever its case.
class TDistinct {
public:
  // Keeps a reference to the list, which must outlive this object. Values already in the list
  // aren't known here, so they can be added once more.
  explicit TDistinct(TBlockList &values) : values_(values) {}
  void Add(TBlock text) {
    // insert tells whether the text is new, so the first spelling is kept: after "WWW" a later
    // "www" is dropped. Empty texts are left out.
    if (IsNotEmptyBlock(text) && known_.insert(text).second) values_.AddBlock(text, false, false);
  }

private:
  TBlockList &values_;
  // Holds blocks and no copies, so the texts must stay in place while this object is used. Hash
  // and comparison have to fold case in the same way.
  std::unordered_set<TBlock, TFoldedHash, TFoldedEqual> known_;
};

constexpr size_t GeneratorMeta = 10;
// Ties the number to the table: if a name is put in before this one, the build stops instead of
// giving rules another meta value.
static_assert(MetaNames[GeneratorMeta] == "Generator");

void AddStrings(const std::vector<std::string> &strings, TBlockList &values) {
  for (const std::string &text : strings) values.AddBlock(text, true, false);
}

/// "JohnSmith2" holds "John" and "Smith".
void AddCapitalisedWords(TBlock user, TBlockList &values) {
  while (IsNotEmptyBlock(user)) {
    TBlock skipped, word;
    BlockBeforeBitSet(user, cbUpper, false, skipped);
    // No capital is left, so there is no further word.
    if (IsEmptyBlock(user)) return;
    TBlock rest(user.Ptr + 1, user.Len - 1);
    BlockBeforeBitClear(rest, cbLower, word);
    // The capital stands just before word, hence the start at user and the one byte more. In
    // "JSmith" the J has no small letters behind it and is dropped, then "Smith" is added.
    if (word.Len > 0) values.AddBlock(TBlock(user.Ptr, word.Len + 1), false, false);
    user = rest;
  }
}

template <class TItems, class TUse> void ForEach(const TItems &items, TUse use) {
  for (int32_t i = 0; i < items.Count(); ++i) use(*items.Get(i));
}

} // namespace

void TParsedMsg::SetRegexFields(int32_t id, TBlock name, TBlockList *list) {
  // Without a list of the caller's the values go to RegexValues, where the next such call replaces
  // them.
  TBlockList &values = list ? *list : RegexValues;
  values.Clear();
  // A negative number asks for the same variable as the positive one.
  id = std::abs(id);
  if (id == HeaderFieldVariable) return AddHeaderFields(name, values);
  // The groups are asked in turn, and the first that knows the number ends the search. A number
  // that stood in two groups would get the value of the earlier one. A known field is added even
  // when it is empty.
  if (const TBlock *block = FieldValue(id)) values.AddBlock(*block, true, false);
  else if (const std::string *text = SignatureValue(id)) values.AddBlock(*text, true, false);
  else if (const TBlockList *blocks = ListValue(id)) values.AddBlockList(*blocks, true, false);
  else if (!AddTraceValues(id, values) && !AddLinkValues(id, values) && !AddImageValues(id, values))
    AddOtherValues(id, values);
}

// Null means that the number isn't a field, while an empty block is a field without a value. The
// pointer leads to a member, so it shows later changes and is good for as long as the message.
const TBlock *TParsedMsg::FieldValue(int32_t id) const {
  switch (id) {
  case 1: return &MsgIdBlock;
  case 2: return &Boundary;
  case 6: return &FromBox.Domain;
  case 7: return &Subject;
  case 12: return &FromBlock;
  case 13: return &HtmlContext.Metas[GeneratorMeta];
  case 17: return &BodyText;
  case 18: return &FirstLine;
  case 19: return &LastLine;
  case 22: return &MailerBlock;
  case 23: return &ContentTypeBlock;
  case 24: return &Mime.MimeType;
  case 25: return &Mime.MultipartSubtype;
  case 49: return &ThreadIndexBlock;
  case 53: return &FromBox.Address;
  case 54: return &FromBox.Name;
  case 59: return &DateBlock;
  case 60: return &UserAgentBlock;
  case 61: return &ToBlock;
  case 68: return &ReplyToBlock;
  case 69: return &Mime.EncodingValue;
  case 81: return &MimeOleBlock;
  case 92: return &SpamTypeField;
  case 106: return &CcBlock;
  case 109: return &DeliveredTo;
  default: return nullptr;
  }
}

// Gives what was worked out earlier and computes nothing, so a signature that wasn't built yet is
// empty here.
const std::string *TParsedMsg::SignatureValue(int32_t id) const {
  switch (id) {
  case 8: return &HtmlContext.Structure.Signature;
  case 9: return &HtmlContext.Structure.TableSignature;
  case 14: return &FromAdn;
  case 26: return &Tags;
  case 41: return &MsgIdAdn;
  case 43: return &BoundAdn;
  case 44: return &HtmlAdn;
  case 46: return &TextAdn;
  case 50: return &ThreadAdn;
  case 63: return &RecipAdn;
  case 64: return &CountsAdn;
  case 72: return &ImgSizes;
  case 78: return &TagParamAdn;
  case 80: return &SubjectAdn;
  case 84: return &FirstHopIp.Text;
  case 93: return &DatesAdn;
  case 94: return &LinesAdn;
  case 95: return &LineWords;
  case 96: return &TabAdn;
  case 97: return &CharCounts;
  case 98: return &CharCountsAdn;
  case 100: return &ImgWeights;
  case 101: return &HeaderAdn;
  case 108: return &PartsAdn;
  case 110: return &HtmlContext.Styles.StyleText;
  case 113: return &LinkTags;
  case 118: return &CountryText;
  case 124: return &SizeAdn;
  default: return nullptr;
  }
}

// As with the single fields, null sends the search on to the next group, while an empty list ends
// it.
const TBlockList *TParsedMsg::ListValue(int32_t id) const {
  switch (id) {
  case 10: return &HtmlContext.Classes;
  case 11: return &HtmlContext.Names;
  case 35: return &ReceivedLines;
  case 47: return &Unsub;
  case 58: return &HtmlContext.Comments;
  case 67: return &HtmlContext.Tags;
  case 77: return &HtmlContext.ParamValues;
  case 79: return &EmailList;
  case 99: return &BodyLines;
  case 102: return &Tokens;
  case 107: return &HtmlContext.InvisibleTexts;
  case 112: return &Mime.ContentTypes;
  case 119: return &Profiles;
  case 122: return &UnsubText;
  case 123: return &SenderList;
  default: return nullptr;
  }
}

/// "X-Mailer", "html-Content-Type" of the HTML part, "All" for every line.
void TParsedMsg::AddHeaderFields(TBlock name, TBlockList &values) const {
  // Without a prefix the header of the message itself is asked.
  const TBlockPart *part = &Mime;
  if (BlockBeginByStr(name, "@")) OffsetBlock(name, 1);
  const bool ofText = BlockBeginByStr(name, "text-"), ofHtml = BlockBeginByStr(name, "html-");
  if (ofText || ofHtml) {
    part = ofText ? Mime.TextPart : Mime.HtmlPart;
    // Both prefixes are five bytes long, so "html-Content-Type" leaves "Content-Type". Another
    // prefix would need its own length.
    OffsetBlock(name, 5);
  }
  TBlock value;
  // The message may lack the part that was asked for, and then no value is added.
  if (!part) return;
  if (BlockCompareStr(name, "All")) values.AddBlockList(part->Fields, true, false);
  else if (part->HeaderFieldIndex(name.View(), value) >= 0) values.AddBlock(value, true, false);
}

/// The servers that the message passed.
bool TParsedMsg::AddTraceValues(int32_t id, TBlockList &values) const {
  // Returns true even without a hop: the number is known, there is just no value. False would send
  // the search on to the other groups.
  const auto add = [&](const TBlockReceived *hop, auto member) {
    if (hop) values.AddBlock(hop->*member, true, false);
    return true;
  };
  // These four signatures are built in ParseDates when there is a first hop. Without one nothing
  // is added, not even an empty text.
  const auto addText = [&](const std::string &text) {
    if (FirstHop) values.AddBlock(text, true, false);
    return true;
  };
  switch (id) {
  case 36:
    // Goes through all lines, also those that were skipped as comments when the first and second
    // hop were chosen.
    for (const auto &hop : ReceivedList) add(hop.get(), &TBlockReceived::Adn);
    return true;
  case 37: return add(FirstHop, &TBlockReceived::Value);
  case 38: return add(FirstHop, &TBlockReceived::Adn);
  case 39: return add(SecondHop, &TBlockReceived::Value);
  case 40: return add(SecondHop, &TBlockReceived::Adn);
  case 51: return add(FirstHop, &TBlockReceived::Id);
  case 85: return add(FirstHop, &TBlockReceived::From);
  case 87: return add(FirstHop, &TBlockReceived::By);
  case 89: return add(FirstHop, &TBlockReceived::With);
  case 52: return addText(ByIdAdn);
  case 86: return addText(RcvdFromAdn);
  case 88: return addText(RcvdByAdn);
  case 90: return addText(RcvdWithAdn);
  default: return false;
  }
}

bool TParsedMsg::AddLinkValues(int32_t id, TBlockList &values) const {
  // Links may still be null when a rule asks, and an empty list then stands in for it.
  const TLinkList none, &links = Links ? *Links : none;
  const auto add = [&](TBlock value) { values.AddBlock(value, true, false); };
  TDistinct distinct(values);
  switch (id) {
  // Repeated addresses are kept here and for the hosts below, so a rule sees one value for each
  // link. Paths and texts go through distinct instead.
  case 3: ForEach(links, [&](const TLink &link) { add(link.Url.Url); }); return true;
  case 27: ForEach(links, [&](const TLink &link) { add(link.Url.Host); }); return true;
  case 28:
    ForEach(links, [&](const TLink &link) {
      if (link.Url.IsWeb()) add(link.Url.Host);
    });
    return true;
  case 57: ForEach(links, [&](const TLink &link) { values.AddBlock(link.Url.Query, false, false); }); return true;
  case 66:
    ForEach(links, [&](const TLink &link) {
      constexpr std::string_view http = "http://";
      TBlock url = link.Url.Url;
      if (link.Url.Protocol > upHttp || !BlockBeginByStr(url, http)) return;
      OffsetBlock(url, static_cast<int32_t>(http.size()));
      add(url);
    });
    return true;
  case 82: ForEach(links, [&](const TLink &link) { distinct.Add(link.Url.Path); }); return true;
  case 104:
    ForEach(links, [&](const TLink &link) {
      for (const TBlock text : link.Texts) distinct.Add(text);
    });
    return true;
  default: return false;
  }
}

bool TParsedMsg::AddImageValues(int32_t id, TBlockList &values) const {
  TDistinct distinct(values);
  const auto forEachOutside = [this](auto use) {
    ForEach(HtmlContext.Images, [&](const TImg &image) {
      // Images with upCid come with the message itself and have no address outside it.
      if (image.Url.Protocol != upCid) use(image.Url);
    });
    return true;
  };
  switch (id) {
  case 4: return forEachOutside([&](const TBlockUrl &url) { values.AddBlock(url.Url, true, false); });
  case 83: return forEachOutside([&](const TBlockUrl &url) { distinct.Add(url.Path); });
  case 121: return forEachOutside([&](const TBlockUrl &url) { distinct.Add(url.Domain); });
  // File names are taken from all images, those inside the message included.
  case 114: ForEach(HtmlContext.Images, [&](const TImg &image) { distinct.Add(image.Url.FileName); }); return true;
  default: return false;
  }
}

// The last group to be asked, so a number unknown here as well leaves the list empty. It isn't
// const because AddViruses remembers what it found.
void TParsedMsg::AddOtherValues(int32_t id, TBlockList &values) {
  TBlock address = FromBox.Address, user;
  switch (id) {
  case 5: CidTable.FillBlockList(values); break;
  case 15: AddCharsetNames(values); break;
  case 16: LinkDomains.FillBlockList(values); break;
  // Gives one empty value, which differs from the empty list of an unknown number.
  case 29: values.AddBlock("", true, false); break;
  case 34:
    for (const TBlockPart *part : Mime.Parts) values.AddBlock(part->FileNameBlock, false, false);
    break;
  case 42: AddStrings(CidAdnList, values); break;
  case 45:
    // The same limit of 50 as in GetAdnFromBlock for this number; a shorter signature is taken
    // whole.
    values.AddBlock(TBlock(std::string_view(HtmlContext.Structure.TableSignature).substr(0, 50)), true, false);
    break;
  case 48: values.AddBlock(Mime.FindHeaderValue("X-SPAM-STATUS"), true, false); break;
  case 55:
    BlockBeforeChar(address, user, '@');
    values.AddBlock(user, true, false);
    break;
  case 62:
    for (int32_t i = 0; i < Phones.Count(); ++i) values.AddBlock(Phones[i].Text, false, false);
    break;
  case 65:
    BlockBeforeChar(address, user, '@');
    AddCapitalisedWords(user, values);
    break;
  case 70: AddViruses(values); break;
  case 73: HtmlContext.BadTags.FillBlockList(values); break;
  case 75: AddStrings(UrlAdnList, values); break;
  case 76: AddStrings(FileNameAdnList, values); break;
  case 91:
    for (const TBlockList *words : {&SubjectWords, &BodyWords, &NameWords}) values.AddBlockList(*words, false, false);
    break;
  case 103: AddExtensions(values); break;
  case 111: AddStrings(AttachAdnList, values); break;
  case 115: AddStrings(ImgLinkList, values); break;
  case 116:
    for (const TBlockPart *part : Mime.Parts) values.AddBlock(part->ArchiveSummary, false, false);
    break;
  case 117: AddStrings(UrlAdn2List, values); break;
  default: break; // the scoring run has others
  }
}

void TParsedMsg::AddCharsetNames(TBlockList &values) const {
  TDistinct distinct(values);
  distinct.Add(SubjectCharset.Name);
  distinct.Add(Mime.Charset.Name);
  // Either part may be missing, so its pointer is tested first. A charset named as "UTF-8" in one
  // place and "utf-8" in another is listed once.
  if (Mime.TextPart) distinct.Add(Mime.TextPart->Charset.Name);
  if (Mime.HtmlPart) distinct.Add(Mime.HtmlPart->Charset.Name);
  distinct.Add(HtmlContext.Charset.Name);
}

/// Of what isn't read as text; an archive has those of its members.
void TParsedMsg::AddExtensions(TBlockList &values) const {
  for (const TBlockPart *part : Mime.Parts) {
    if (part == Mime.HtmlPart || part == Mime.TextPart || IsEmptyBlock(part->Extension)) continue;
    // An archive with a list of its contents gives the extensions of these and not its own.
    // Without such a list its own extension is added like that of other files.
    if (part->ArchiveExtensions.Count() > 0) values.AddBlockList(part->ArchiveExtensions, false, false);
    else values.AddBlock(part->Extension, false, false);
  }
}

/// What scanners say that the message passed, and the engine itself. Asked once, so that later checks see the same.
void TParsedMsg::AddViruses(TBlockList &values) {
  if (!virusesKnown_) {
    virusesKnown_ = true;
    TBlock field;
    if (ReadHeaderField("X-DRWEB", field)) viruses_.push_back("Drweb." + field.Str());
    if (ReadHeaderField("X-CLAM-VIRUS ", field)) viruses_.push_back("Clamav." + field.Str());
    // VirusState is looked at in the first call only, so the scan must be over by then; an
    // infection found later won't appear.
    if (VirusState.Infected) viruses_.push_back("Ls." + VirusState.VirusName);
  }
  // The found names stay in viruses_, so a further call gives the same values without reading the
  // header again.
  AddStrings(viruses_, values);
}
