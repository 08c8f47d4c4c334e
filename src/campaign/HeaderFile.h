// "Header.ini": the header fields of a message as people fill them in, in the charset that the file itself names.
#pragma once
#include "message/HeaderInfos.h"
#include "shared/Ini.h"
#include <string>

struct THeaderFile {
  THeaderInfos Infos;
  THeaderUse Use;
  std::string Charset = "UTF-8";

  /// `emailField` is the placeholder of the list's e-mail column: another recipient address means that it is used.
  static THeaderFile LoadHeaderIni(const TIni &ini, std::string_view emailField = "{Email}");
  void SaveHeaderIni(TIni &ini) const;
};

/// The address alone, for who looks into many folders.
std::string SenderOfCampaign(const std::string &folder);
