// A text of the message made ready to be filled in for one recipient after the other: runs that are the same
// for everybody, and fields whose column, encoding and choice of contents are settled once.
#pragma once
#include "message/CompiledReferences.h"
#include "message/FieldWalk.h"
#include "message/HtmlForSending.h"
#include "message/MergeFields.h"
#include "message/MessageSnapshot.h"
#include "message/PlacesOfTexts.h"
#include "message/QuotedPrintable.h"
#include "shared/Charsets.h"
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

/// One recipient as a build sees him.
struct TRecipient {
  std::span<const std::string_view> Fields; // UTF-8, in column order; missing ones are empty
  int RowIndex = -1;                        // place in the list, counted from 1; -1: a test address that isn't in it

  std::string_view Field(int column) const {
    return column >= 0 && static_cast<size_t>(column) < Fields.size() ? Fields[static_cast<size_t>(column)]
                                                                      : std::string_view();
  }
};

struct TNameOrder {
  bool operator()(std::string_view a, std::string_view b) const { return LowerText(a) < LowerText(b); }
};

/// A value that is made for a recipient before it travels to the relay or the routing platform, since only this program
/// knows how: a field inside an address, the recipient's language.
struct TMadeValue {
  std::string Field; // as between braces
  FieldPlace Place = FieldPlace::Text;
  TextForm Form = TextForm::Plain;
  bool operator==(const TMadeValue &) const = default;
};

/// Which fields a message uses: the relay and the routing platform get only these columns.
struct TFieldUsage {
  std::set<std::string, TNameOrder> UsedFields, UsedRefs, HeaderFields, LinkFields, GlobalVariables;
  std::map<std::string, TMadeValue, TNameOrder> MadeValues; // by the name of their merge tag
};

/// What all texts of one build share.
class TTemplateContext {
public:
  explicit TTemplateContext(const TMessageSnapshot &campaign, bool keepHiddenReferences = false);

  const TMessageSnapshot &Campaign;
  const bool KeepHiddenReferences; // "{ref_...}" stays when none of its contents is shown
  const TCompiledReferences References;
  const std::unordered_map<std::string, std::string_view> Variables; // of the campaign, by their folded names
  const int CodePage;
  const int EmailColumn, Md5Column, LanguageColumn;
  const std::string HostName;
  TFieldUsage Usage;
  TEmbeddedAddresses Embedded; // set before any text is compiled

  /// A text in which the fields of such contents know what stands around them for nothing else: it goes with them.
  std::string WithPlaces(std::string text, TextForm form);
  /// The name of a field in such a page.
  std::string NameInPlace(std::string name);
  /// The text of a conditional content as this form of the message needs it. Of the one that was begun last, with its place.
  std::string ContentText(const TContenu &content, TextForm form) const;
  /// The key of a recipient: his MD5 field, or made from his address.
  std::string Md5Of(const TRecipient &recipient) const;
  /// By which tracked links name him.
  std::string KeyWithProof(const TRecipient &recipient) const;
  /// By which the copy on the web finds him.
  std::string WebCopyKeyOf(const TRecipient &recipient) const;
  /// A value as part of an address, or as all of it: then one that is an address itself stays whole.
  std::string InLink(std::string_view value, FieldPlace place, TextForm form) const;
  /// The same for the key of a recipient.
  std::string Md5InLink(std::string_view md5) const;
  std::string GetSystemVar(SystemVariable variable, const TRecipient *recipient) const;

  /// Around the contents of a reference. False for one inside itself, which gives nothing; contents that are named so often
  /// that no message could hold them end the build with ETovarelle.
  bool BeginReference(int reference);
  /// Counts what texts and variables bring into the message, with the same end.
  void TakeIn(std::string_view text);
  void EndReference() {
    openReferences_.pop_back();
    openPlaces_.pop_back();
  }

private:
  struct TPlace {
    std::string Before, Behind;
    bool IsInLine;
    TextAround Around;
  };
  std::vector<TPlace> places_;
  std::optional<size_t> nextPlace_; // of the field that is read
  std::vector<int> openReferences_;
  std::vector<std::optional<size_t>> openPlaces_; // of these
  int references_ = 0;
  size_t bytesTakenIn_ = 0; // of all texts and variables
};

/// A run that is the same for everybody, with its encodings for bodies.
struct TLiteral {
  std::string Text; // UTF-8
  std::unique_ptr<TQpRun> Quoted;
  std::string EightBit; // in the campaign's charset, lines ending with CR LF
};

class TTemplate {
public:
  /// Takes what a template gives, piece by piece.
  struct TSink {
    virtual ~TSink() = default;
    virtual void Literal(const TLiteral &literal) = 0;
    virtual void Value(std::string_view text) = 0; // UTF-8
  };

  TTemplate() = default;
  TTemplate(std::string_view text, TTemplateContext &context, TextForm form);

  /// One field, as it is filled in at such a place.
  static TTemplate OfField(const TMadeValue &value, TTemplateContext &context);

  bool IsStatic() const;
  /// Whether two recipients may get different texts. The time, say, is no such difference.
  bool IsPersonal() const;
  /// Without a recipient fields stay as they are written and conditional contents all follow one another.
  void Render(const TRecipient *recipient, TSink &sink) const;
  std::string Render(const TRecipient *recipient) const;
  /// Encodes the runs of a body once.
  void PrepareForBody(bool eightBit);

private:
  struct TPart;
  struct TCompiler;
  void RenderReference(const TPart &part, const TRecipient *recipient, TSink &sink) const;
  const TTemplateContext *context_ = nullptr;
  TextForm form_ = TextForm::Plain;
  std::vector<std::shared_ptr<TPart>> parts_;
};

/// Marked links become their final addresses, with fields for what the recipient adds.
std::string ResolveMarkedLinks(std::string_view text, const TMessageSnapshot &campaign);
/// HTML beside the page, such as a signature, may hold the line by which people unsubscribe. It does so there, too.
std::string WithWayOut(std::string text, const TMessageSnapshot &campaign);
/// "http://{Page}", which editors begin for people, is all one value: lists have whole addresses there.
std::string WithWholeAddresses(std::string text, const TMessageSnapshot &campaign);
/// The text version names the address of a link as: our shop ( "https://shop.example" ). Its readers get: our shop
/// <https://shop.example>, of which every mail program makes a link; of a telephone its number, and no script.
std::string WithPlainLinks(std::string text, const TMessageSnapshot &campaign);
