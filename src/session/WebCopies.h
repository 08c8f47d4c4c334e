// The web copies that people have set up: how the link to the copy looks in the message, on which of their FTP sites the
// copy is published, and in which language its page is written. Campaigns name one of them by id.
//
// "WebCopy.xml" of the application-data folder. Texts stand between double quotes there.
#pragma once
#include "message/MessageSnapshot.h"
#include "message/WebCopyCode.h"
#include "session/UploadSites.h"
#include "shared/SharedItems.h"
#include <string>
#include <string_view>
#include <vector>

/// A piece of the line that leads to the copy.
struct TWebCopyTextItem : TXmlDomObject {
  enum : unsigned { Bold = 1, Italic = 2, Underline = 4, StrikeOut = 8 };
  std::string Text, FontName = "Arial";
  uint32_t FontColor = 0;
  unsigned FontStyle = 0;
  int32_t FontSize = 12; // points

  void Publish(TXmlProperties &properties) override;
  std::string Html() const;
};

class TWebCopyInfos : public TXmlDomObject {
public:
  std::string ID, Name, FTPNickName;
  TWebCopyPageType PageType = TWebCopyPageType::wcptPHP;
  TWebCopyTextItem Before, Link, After;
  bool UseAdvanced = false; // the texts around the link are used

  void Publish(TXmlProperties &properties) override;

  /// Where recipients reach the page, with fields for their values; `separator` stands between its parts.
  std::string GetFTP2WebLink(const TUploadFtpSite &site, std::string_view campaignId, std::string_view separator) const;
  /// The line for both versions of the message.
  TSignatureText GetContent(const TUploadFtpSite &site, std::string_view campaignId, std::string_view separator) const;
};

class TWebCopies : public TXmlDomObject, public TSharedItems<TWebCopyInfos> {
public:
  static constexpr const char *FileName = "WebCopy.xml";
  static constexpr std::string_view DefaultId = "-3"; // a model for new ones

  /// False when some of the file couldn't be read: a copy of it is kept beside (see TXmlClassManager).
  bool Load(const std::string &applicationData);
  /// Throws EFileError, and EAbort as TSharedItems does.
  void Save(const std::string &applicationData, TAsk *ask = nullptr);
  void Publish(TXmlProperties &properties) override { properties.Items("WebCopyItem", items_); }

  const std::vector<TWebCopyInfos> &Items() const { return items_; }
  const TWebCopyInfos *GetItemByID(std::string_view id) const;
  /// Empty when there is none of that name; letter case doesn't count.
  std::string GetItemIDByName(std::string_view name) const;
  /// Also for the sign of no copy.
  bool ExistsID(std::string_view id) const;
  /// Gives it an id of its own and returns it.
  std::string AddItem(TWebCopyInfos copy);
  /// The one of the same id.
  void Replace(const TWebCopyInfos &copy);
  bool DeleteItemByID(std::string_view id);

private:
  TItems &Own() override { return items_; }
  bool Read(const std::string &file, TItems &items) override;
  void Write(const std::string &file) override;
  std::string KeyOf(const TWebCopyInfos &copy) const override { return copy.ID; }
  std::string NameOf(const TWebCopyInfos &copy) const override { return copy.Name; }
  bool IsSame(const TWebCopyInfos &one, const TWebCopyInfos &other) const override { return IsSameXml(one, other); }
  void SetFreeKey(TWebCopyInfos &copy, const TItems &taken) const override;
  TItems items_;
};

/// The folder of a campaign's copy below that of the site: "2012-5-31_14-5".
std::string WebCopyFolder(std::string_view campaignId);
