// Asks where a message is to come from, or (TContentSrcTextForm) a text version. One click answers.
#pragma once
#include "ui/TradForm.h"

class QVBoxLayout;

enum class ContentSource { None = 0, LocalFile = 101, WebPage = 102, Templates = 103, Campaign = 104, Studio = 105 };

class TContentSrcForm : public TTradForm {
  Q_OBJECT
public:
  TContentSrcForm();
  ContentSource Execute();

protected:
  struct TChoice {
    ContentSource source;
    const char *name, *icon;
  };
  TContentSrcForm(const std::string &form, const std::vector<TChoice> &choices);
};

class TContentSrcTextForm : public TContentSrcForm {
  Q_OBJECT
public:
  TContentSrcTextForm();
};
