// Turns a campaign into MIME messages. The campaign is taken apart once; then each recipient's message is a
// list of ready pieces with his own texts between them, so that building is never slower than sending.
//
//   mixed        with attachments
//     related      with pictures inside the message
//       alternative  text and HTML
#pragma once
#include "base/Errors.h"
#include "message/BuiltMessage.h"
#include "message/HeaderFolding.h"
#include "message/HtmlForSending.h"
#include "message/LocalAddresses.h"
#include "message/Template.h"
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

class EMessageFile : public ETovarelle {
public:
  EMessageFile(const char *text, const std::string &path);
  const std::string Path;
  const std::string Brief; // the text with the name alone
};

/// A file of the message is missing: nothing may be sent.
class EMissingFile : public EMessageFile {
public:
  explicit EMissingFile(const std::string &path) : EMessageFile("qsMissingMessageFile", path) {}
};

/// The message names a file of this machine that isn't the campaign's. Whoever adds a file copies it into the
/// campaign, so such a name comes from elsewhere, and the file must not be mailed to everybody.
class EForeignFile : public EMessageFile {
public:
  explicit EForeignFile(const std::string &path) : EMessageFile("qsForeignMessageFile", path) {}
};

/// The address of a file of this machine would leave with the message: nobody could open it, and it tells strangers
/// where things lie here.
class ELocalAddress : public ETovarelle {
public:
  ELocalAddress(std::string_view address, std::string_view where);
};

class TMessageWriter;

class TMsgBuilder {
public:
  struct TOptions {
    bool Html = true;                      // as far as the campaign has HTML
    std::vector<std::string> ExtraHeaders; // whole lines
    std::string RecipientsFile;            // for the relay and the routing platform: travels as "Recipients.txt"
    bool KeepHiddenReferences = false;     // conditional contents that aren't shown leave their "{ref_...}"
  };

  /// Throws EMissingFile and EForeignFile, and ELocalAddress when the message is to be sent or measured.
  TMsgBuilder(TMessageSnapshot campaign, TOptions options);
  explicit TMsgBuilder(TMessageSnapshot campaign) : TMsgBuilder(std::move(campaign), TOptions()) {}
  ~TMsgBuilder();

  /// Builds the message of one recipient, or without one the message with its fields unfilled. Not for two
  /// threads at once; each thread may have a builder of its own.
  void Substitute(const TRecipient *recipient, TBuiltMessage &message);
  std::string Text(const TRecipient *recipient = nullptr);
  /// Whether two recipients may get different messages. Else all may share one.
  bool IsPersonal() const;
  /// Another Message-ID for a message that is the same for everybody; a personalised one has its own already.
  void ChangeMessageID(TBuiltMessage &message);
  /// The message with its fields unfilled. Attachments and recipients may be larger than the memory.
  void SaveToFile(const std::string &path);
  /// Its size in bytes; attachments aren't read for it.
  int64_t Size();

  /// One body alone, for who shows it outside of a mail. HTML names what travels inside the message by "cid:".
  std::string BodyText(TextForm form, const TRecipient *recipient) const;
  struct TObject {
    std::string Address, Reference, File; // in the campaign, in the message ("cid:..."), and where its bytes are
  };
  std::vector<TObject> Objects() const;

  const TMessageSnapshot &Campaign() const { return campaign_; }
  /// Which fields the message uses.
  const TFieldUsage &Usage() const { return context_.Usage; }

private:
  struct TSegment;
  using TShownBy = std::vector<std::pair<int, int>>; // see TContentPicture; empty: it goes to everybody
  struct TPartFile {
    std::string path, reference; // where its bytes are, and the address by which the HTML knows it
    std::string contentId, location;
    TShownBy shownBy = {};
  };

  // Taking the campaign apart
  void Line(std::string_view text);
  void Header();
  void HeaderLine(HeaderKind kind, std::string_view value);
  void Body(TextForm form, std::vector<std::string> texts);
  void BodyForPlatform(TextForm form, std::string_view quotedPrintable, const std::vector<std::string> &texts);
  void MixedMessage(const std::function<void()> &content);
  void RelatedMessage();
  void AlternativeMessage();
  void TextBody();
  void HtmlBody();
  void EmbeddedObject(const TPartFile &object);
  void Attachment(const std::string &path);
  void AttachedFile(const std::string &path, std::string_view type, std::string_view name, std::string_view fileName);
  void FindEmbeddedObjects();
  void FindContentPictures();
  /// False for a part that only readers of other contents get.
  bool IsFor(const TSegment &segment, const TRecipient *recipient) const;
  std::string CampaignFile(const std::string &reference, std::initializer_list<std::string_view> folders) const;
  void Refuse(const TLocalAddress &left) const;
  void CheckLocalAddresses() const;
  std::string NameInHeader(std::string_view name) const;
  std::string MakeBoundary();
  std::string &Fixed();

  // Building one message
  void WriteSegment(const TSegment &segment, const TRecipient *recipient, TMessageWriter &writer) const;
  void WriteBody(const TSegment &segment, const TRecipient *recipient, TMessageWriter &writer) const;
  /// Each segment without its file, and the file's path.
  void ForEachSegment(const std::function<void(const TBuiltMessage &, const std::string &file)> &handle) const;

  TMessageSnapshot campaign_;
  TOptions options_;
  TTemplateContext context_;
  THeaderCharset headerCharset_;
  std::vector<TPartFile> objects_;
  TShownBy shownBy_; // of the part that is being taken apart
  std::set<std::string> boundaries_;
  std::vector<std::unique_ptr<TSegment>> segments_;
  bool lineOpen_ = false;
};
