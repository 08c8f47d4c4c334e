// Two signatures of how an HTML text is built: programs that send the same layout are known by them. Tags stand
// as their two letters, end tags in lower case, with marks for what their parameters say:
//
//   /BO,bgc=#FFFFFF/TA/TR/TD,al=#c/IM,cid/td/tr/ta/TX/bo       Signature
//   TA/TR/TD,col/IM/td/tr/ta/TX                               TableSignature
#pragma once
#include "engine/scoring/reading/HtmlItem.h"
#include <string>
#include <vector>

struct THtmlParam {
  TBlock Name, Value;
};
using THtmlParams = std::vector<THtmlParam>;

class THtmlStructure {
public:
  std::string Signature, TableSignature; // up to 4,096 and 2,048 bytes

  void Clear();
  /// `params` are those of a start tag before the first one without a value.
  void AddAdn(const THtmlItemRec &item, const THtmlParams &params);

private:
  bool Add(std::string_view element);
  void AddToTable(std::string_view element);

  std::string element_;
  bool endsInText_ = false, tableEndsInText_ = false;
};
