// The message of a campaign as data: HTML, text version, what the HTML refers to, and which links are followed.
// Editors hold copies and commit them here; building, sending and testing read only this.
//
// The committed HTML is the master: what nobody edited keeps every byte. After each commit the content is read
// once, so that the lists of objects and links always fit it.
//
// References: local files are "file:///..." with their path on this machine, outside addresses are absolute.
#pragma once
#include "message/HeaderInfos.h"
#include "message/TrackedLinks.h"
#include "shared/Ini.h"
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// Fetches an outside address into a file; the network clients fill this in. False when it can't be had.
using TDownload = std::function<bool(const std::string &address, const std::string &file)>;

class TMessageContent {
public:
  /// Called after each change, with what has changed.
  enum TChange : unsigned { HtmlChanged = 1, TextChanged = 2, LinksChanged = 4, ObjectsChanged = 8, CharsetChanged = 16 };
  std::function<void(unsigned changes)> OnChange;

  // HTML
  /// Commits a source: bare "&" are written "&amp;" when CorrectHtmlLinksSep is on, then HtmlParse runs.
  void SetSource(std::string_view html);
  const std::string &GetSource() const { return source_; }
  void SetSourceUrl(std::string_view url); // where the content was imported from; also sets the base
  const std::string &SourceUrl() const { return sourceUrl_; }
  const std::string &HtmlBase() const { return base_; }
  bool IsHtmlLocal() const;
  /// Answered from the source: text, a picture, a link or a background.
  bool HasHtml() const;
  void ClearHtml();

  // Text version
  void SetText(std::string_view text);
  const std::string &GetText() const { return text_; }

  // Charset of the message: "UTF-8", "iso-8859-1" ...
  const std::string &GetProjectCharset() const { return charset_; }
  void SetProjectCharset(std::string_view name);

  // Header fields
  THeaderInfos HeaderInfos;
  THeaderUse HeaderUse;

  // Objects of the HTML, those of them that travel inside the message, and attachments
  struct TLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const; // without letter case
  };
  using TAddresses = std::set<std::string, TLess>;
  const TAddresses &ObjList() const { return objects_; }
  const TAddresses &EmbedList() const { return embedded_; }
  const std::vector<std::string> &ContentLinks() const { return contentLinks_; }
  /// Only outside objects can be taken out of the message.
  void SetEmbedded(std::string_view address, bool embedded);
  std::vector<std::string> Attachments;

  // Links
  TTrackedLinks Links;
  bool TrackingActive = true, OpenTracking = true;

  // What the owner sets
  std::string CampaignFolder;
  bool CorrectHtmlLinksSep = true, DeleteFinalSlash = false;
  TDownload Download;

  /// "Html/Included.ini": the lists above. `version` is that of the campaign; true when stored paths were mended.
  bool LoadIncludedIni(const TIni &ini, int version);
  void SaveIncludedIni(TIni &ini) const;

private:
  void HtmlParse();
  void UpdateObjectList(const TAddresses &found);
  void CheckTrackedLinks();

  std::string source_, sourceUrl_, base_, text_, charset_ = "UTF-8";
  TAddresses objects_, embedded_;
  std::vector<std::string> contentLinks_;
};
