// All that building a message needs, taken from the open campaign at one moment. Nothing in it changes
// afterwards, so a build on another thread, a preview and a send each hold their own and never see an edit.
// Texts are UTF-8; the builder turns them into the campaign's charset when it encodes.
#pragma once
#include "data/ContentKind.h"
#include "message/LanguageRules.h"
#include "message/References.h"
#include "message/TrackedLinks.h"
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

/// Who puts the recipient's values into the message.
enum class SendMode : uint8_t {
  Direct = 0, // this program: every message leaves fully personalised
  Relay = 1,  // the relay: fields stay between braces
  Routing = 2 // the routing platform: fields become merge tags between square brackets
};

enum class UnsubscribeKind : int { Own = 0, Service = 1, ServiceConfirmed = 2, None = 3 };

/// The campaign's identity at the online service and the addresses that the service told.
struct TTrackingInfos {
  bool Active = false;
  bool Suspended = false; // the service refuses to follow this campaign
  bool OpenTracking = true;
  std::string CampaignId;                        // at the service, not the campaign's own id
  std::string RenderingImages, RenderingSession; // only for a rendering preview
  std::string HitUrl, UsbUrl, wwwRoot;
  UnsubscribeKind UsbKind = UnsubscribeKind::Own;
  int UsbTheme = 0;
  std::string UsbAdmin;
  std::string LinksId;   // names the campaign in links; empty: as CampaignId
  std::string PersonKey; // proves in links whom they name, see shared/TrackedAddress.h
  const std::string &IdInLinks() const { return LinksId.empty() ? CampaignId : LinksId; }
};

/// What the message is built for. Links are only tracked in messages that are sent.
enum class BuildPurpose : uint8_t { Measure, Preview, BrowserPreview, HeatPicture, RenderingPreview, Send };

struct TSignatureText {
  std::string Html, Text;
};

struct TMessageColumn {
  std::string Caption;
  ContentKind Content = ContentKind::None;
};

/// Those of the list, found by name at once: a stranger's may have tens of thousands, and his page as many fields.
class TMessageColumns {
public:
  TMessageColumns(std::vector<TMessageColumn> columns = {});
  TMessageColumns(std::initializer_list<TMessageColumn> columns) : TMessageColumns(std::vector(columns)) {}
  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }
  size_t size() const { return items_.size(); }
  const TMessageColumn &operator[](size_t index) const { return items_[index]; }
  /// Without letter case; the first of several, -1 for none.
  int Named(std::string_view caption) const;

private:
  std::vector<TMessageColumn> items_;
  std::unordered_map<std::string, int> byName_;
};

struct TMessageSnapshot {
  // The message
  std::vector<std::pair<std::string, std::string>> HeaderLines; // name and value, in writing order
  std::string Html, Text;
  bool HasHtml = false;
  std::string Charset = "UTF-8";
  std::vector<std::string> Attachments;     // paths
  std::vector<std::string> EmbeddedObjects; // "file:///..." or web addresses sent inside the message
  std::vector<std::string> Objects;         // every object that the HTML refers to
  std::optional<TSignatureText> Signature;
  std::optional<TSignatureText> WebCopy; // the texts that lead to the copy on the web
  std::string WebCopyKey;                // by which it names people, so that nobody finds the copies of others

  // What depends on the recipient
  TMessageColumns Columns;
  std::shared_ptr<const TReferences> References;
  std::vector<std::pair<std::string, std::string>> GlobalVariables;
  TAutoLanguage Language;
  std::shared_ptr<const TLanguageRules> LanguageRules;

  // Links
  TTrackedLinks Links;
  TTrackingInfos Tracking;

  // The campaign
  std::string CampaignFolder;
  std::vector<std::string>
      SharedFolders;    // pictures of signatures and conditional contents lie below, in "Html/Included/"
  std::string HtmlBase; // what relative addresses of the HTML refer to
  std::string RoutingId;
  int64_t RecipientCount = 0;

  // How it is written
  SendMode Mode = SendMode::Direct;
  bool EightBitBodies = false; // else quoted-printable
  bool NewContentIds = true;
  bool EncodeLinkValues = true;
  bool CorrectLinkSeparator = true; // "&amp;" between the parts of an address inside HTML
  bool EncodeMoreThan127 = false;   // characters above 127 as references in HTML
  BuildPurpose Purpose = BuildPurpose::Measure;
  std::string CompanyKey; // proves whose a message is, see shared/MessageProofs.h
  std::string LetterId;   // where others fill the message in: what each recipient has a proof for
  int MessageIdLength = 10, BoundaryFirstLength = 5, BoundarySecondLength = 6;
};
