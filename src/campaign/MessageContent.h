// The message of a campaign as data: HTML, text version, what the HTML refers to, and which links are followed.
// Editors hold copies and commit them here; building, sending and testing read only this.
//
// The committed HTML is the master: what nobody edited keeps every byte. After each commit the content is read
// once, so that the lists of objects and links always fit it. Nothing here waits for the network.
//
// References: local files are "file:///..." with their path on this machine, outside addresses are absolute.
#pragma once
#include "campaign/MessageRecords.h"
#include "message/HtmlReferences.h"
#include "shared/Ini.h"
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

class TMessageContent : public TReadableRecords {
public:
  TMessageContent() { records_.Links.TrackedLinksClear(OpenTracking); }

  /// The one way to change header fields, attachments, links and whether they are followed. What differs afterwards
  /// is told:
  ///   content.Change([&](TMessageRecords &message) { message.HeaderInfos.Subject = subject; });
  void Change(const std::function<void(TMessageRecords &)> &edit);

  /// Called after each change, with what has changed.
  enum TChange : unsigned {
    HtmlChanged = 1,
    TextChanged = 2,
    LinksChanged = 4,
    ObjectsChanged = 8,
    CharsetChanged = 16,
    HeaderChanged = 32,
    AttachmentsChanged = 64,
    TrackingChanged = 128, // whether links and openings are followed
    NoWayBack = 256        // somebody else has saved it, or a field has another name: no undo leads before that
  };
  std::function<void(unsigned changes)> OnChange;

  // HTML
  /// Commits a source. Changed are: references, which become absolute; the charset that the page names; with
  /// CorrectHtmlLinksSep every bare "&". Committing the result again changes nothing. Links that leave the page stay in
  /// their list untracked, so that their ids are never given again; see TCampaign::ClearHtml for another message.
  void SetSource(std::string_view html);
  const std::string &GetSource() const { return source_; }
  void SetSourceUrl(std::string_view url); // where the content was imported from; also sets the base
  const std::string &SourceUrl() const { return sourceUrl_; }
  const std::string &HtmlBase() const { return base_; }
  bool IsHtmlLocal() const;
  /// The page shows text, a picture, a link or a background.
  bool HasHtml() const { return hasHtml_; }

  /// Another name for a merge field ("{Ville}", "{Town}") or another address for a picture or link, in HTML, text
  /// version, header fields and all lists. The rules of conditional contents are TReferences' matter.
  void ReplaceEverywhere(std::string_view oldText, std::string_view newText);

  // Text version
  void SetText(std::string_view text);
  const std::string &GetText() const { return text_; }
  /// Of a new campaign: until somebody writes a text version, it says what the HTML says.
  void BeginText();
  /// What the program adds to both: a text version that was older than the HTML stays so.
  void SetBoth(std::string_view html, std::string_view text);
  /// The HTML says something else now than when the text version was written.
  bool IsTextOlder() const;

  // Charset of the message: "UTF-8", "iso-8859-1" ...
  const std::string &GetProjectCharset() const { return charset_; }
  /// An empty name and "-1" stand for the user's default.
  void SetProjectCharset(std::string_view name);

  // Objects of the HTML, and those of them that travel inside the message
  struct TLess {
    using is_transparent = void;
    /// Without letter case; those that differ in nothing else in byte order.
    bool operator()(std::string_view a, std::string_view b) const;
  };
  using TAddresses = std::set<std::string, TLess>;
  const TAddresses &ObjList() const { return objects_; }
  const TAddresses &EmbedList() const { return embedded_; }
  const std::vector<std::string> &ContentLinks() const { return contentLinks_; }
  /// Only outside objects can be taken out of the message.
  void SetEmbedded(std::string_view address, bool embedded);
  /// The same for all of them, which is told once.
  void SetAllEmbedded(bool embedded);
  /// Where the copy of an outside object lies once it was fetched.
  std::string CacheFile(std::string_view address) const;
  /// Pictures and attachments that lie in the campaign's folder, or should: their names there.
  std::vector<std::string> OwnFiles() const;
  /// What readers may not see: outside objects that were not fetched yet, and those that didn't come with a page from disk.
  std::vector<std::string> MissingObjects() const;
  /// Names of pictures that didn't come into the message: readers see empty frames.
  const std::set<std::string> &LostPictures() const { return lost_; }
  /// Stands where such a picture was. Nothing loads it.
  static std::string AddressOfLost(std::string_view name);

  /// Another message comes, and has come: an undo brings back the page alone, and its text version follows it.
  void BeginReplacing() { replaced_[0] = {source_, text_, textOf_}; }
  void EndReplacing() { replaced_[1] = {source_, text_, textOf_}; }

  // Links
  /// For a copy that nobody has got: no hits, and none of the links that are in sent messages alone.
  void ForgetSentLinks();
  /// Whether openings are followed, with the entry for them.
  void SetOpenTracking(bool on);
  /// The placeholder of the person's own unsubscribe link is still there, and nothing will take its place.
  bool HaveYourUnsubscribeLink(UnsubscribeKind kind) const;
  bool HaveYourUnsubscribeLinkInText() const;

  // What the owner sets
  std::string CampaignFolder;
  bool CorrectHtmlLinksSep = true, DeleteFinalSlash = false;
  std::string DefaultCharset = "UTF-8"; // the user's; follows each choice of a charset

  /// The stored HTML with "Html/Included.ini", the lists above. `version` is that of the campaign; true when stored
  /// paths were mended.
  bool Load(std::string_view html, const TIni &ini, int version);
  void SaveIncludedIni(TIni &ini) const;

private:
  struct TFound {
    TAddresses objects, links, formActions;
    std::vector<std::string> linksInOrder; // as they stand in the page
    std::set<std::string> lost;
    bool hasHtml = false, mended = false;
  };
  bool Commit(std::string_view html, bool mendPaths, unsigned changes = 0);
  std::string HtmlParse(std::string_view html, bool mendPaths, TFound &found);
  void SetHtmlBase(std::string_view url);
  void TakeBase(std::string_view html);
  std::string Resolve(std::string_view reference, bool mendPaths, TFound &found) const;
  void UpdateObjectList(const TAddresses &found);
  void CheckTrackedLinks(const TFound &found);
  void LoadTrackedLinks(const TIni &ini);
  void LoadLeftTracked(const TIni &ini);

  std::string source_, sourceUrl_, base_, text_, charset_ = "UTF-8";
  TAddresses objects_, embedded_;
  std::vector<std::string> contentLinks_;
  std::set<std::string> lost_;
  std::string textOf_; // digest of the HTML's text when the text version was written; empty when nobody knows
  /// The message before and after it was replaced by another one.
  struct TReplaced {
    std::string Source, Text, TextOf;
  };
  TReplaced replaced_[2];
  std::set<int32_t> leftTracked_; // followed links that have left the page, for a moment or for some letters
  bool hasHtml_ = false;
};
