// Lets the person choose one of the account's mailing lists, and waits with them until it is there.
#pragma once
#include "exchange/sheets/AccountLists.h"
#include "exchange/sheets/ListSources.h"
#include "ui/TradForm.h"

class QLabel;
class QPushButton;
class QStackedWidget;
class TCustomGrille;
class THtmlLabel;
class TimGauge;

class TMailinglistsImportForm : public TTradForm {
  Q_OBJECT
public:
  TMailinglistsImportForm(TSession &session, TTrackingActions &tracking, const TInternetContext &internet);
  /// None when the person gave up.
  std::optional<TImportedList> Run();

private:
  enum Page { Waiting, Names, Error };
  QWidget *MakeWaiting();
  QWidget *MakeNames();
  QWidget *MakeError();
  void Wait(const std::string &text);
  void Show(Page page);
  void ShowError(const std::string &html);
  void NamesCame(const std::string &error);
  void OkButClick();

  TAccountLists lists_;
  std::optional<TImportedList> imported_;
  QStackedWidget *pages_;
  QLabel *waitText_;
  TimGauge *gauge_;
  TCustomGrille *names_;
  THtmlLabel *error_;
  QPushButton *ok_;
};

/// The account's lists become a source, wherever lists come in.
void AddAccountSource(TListSources &sources, TSession &session, TTrackingActions &tracking,
                      const TInternetContext &internet);
