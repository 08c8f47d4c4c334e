/*
 * Builds a dialog that fills the open campaign with simulated hits and has its results rebuilt
 * from them. The constructor lays out four number fields and a tickable list of the campaign's
 * links. The button posts BtnClick, which either tells what is still missing or goes on to
 * GenerateTracking. That one loads a list of places, lets the free function of the same name write
 * the hits as text, closes the dialog and hands the text to RebuildResults.
 */
#include "reports/windows/FormDevTools.h"
#include "base/Files.h"
#include "campaign/FirstSending.h"
#include "reports/LinkResults.h"
#include "reports/SimulatedHits.h"
#include "reports/windows/ResultsUpdate.h"
#include "shared/Folders.h"
#include "shared/Loc.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/NumberEdit.h"
#include "ui/PostOnce.h"
#include "workspace/Workspace.h"
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>

namespace {
constexpr int MostDays = 62, MostHits = 500;
}

TFormDevTools::TFormDevTools(TWorkspace &workspace)
    : TTradForm("FormDevTools"), workspace_(workspace), links_(Named<QListWidget>("CLBLien")) {
  const auto form = new QFormLayout(this);
  form->setContentsMargins(Space::Page, Space::Page, Space::Page, Space::Page);
  form->setVerticalSpacing(Space::Row);
  const int people = workspace.Campaign.Recipients.GetCount();
  recipients_ = AddNumber("SpinNbDestinataire", 0, people, people);
  days_ = AddNumber("SpinMaxDays", 0, MostDays, 30);
  most_ = AddNumber("SpinMaxInHour", 0, MostHits, 10);
  least_ = AddNumber("SpinMinInHour", 0, MostHits, 0);
  // The two limits push each other, so that the least never stays above the most. With 10 and 0,
  // raising the least to 15 lifts the most to 15; lowering the most to 5 then brings the least
  // down to 5. A spin box signals only a real change, so the two handlers come to rest.
  connect(most_, &QSpinBox::valueChanged, this,
          [this](int most) { least_->setValue(std::min(least_->value(), most)); });
  connect(least_, &QSpinBox::valueChanged, this,
          [this](int least) { most_->setValue(std::max(most_->value(), least)); });
  links_->setMinimumWidth(420);
  form->addRow(links_);
  LoadTrackingLink();
  const auto run = Named<QPushButton>("Btn", QString::fromStdString(Loc("qsOk")));
  run->setDefault(true);
  connect(run, &QPushButton::clicked, this, [this] { PostOnce(this, "simulate", [this] { BtnClick(); }); });
  form->addRow(run);
  TradControls();
}

TNumberEdit *TFormDevTools::AddNumber(const char *name, int least, int most, int value) {
  const auto edit = Named<TNumberEdit>(name);
  edit->setRange(least, most);
  edit->setValue(value);
  const auto label = new QLabel;
  label->setObjectName(QString("lbl") + name);
  label->setBuddy(edit);
  // The cast relies on the constructor having made the form layout before the first number is
  // added.
  static_cast<QFormLayout *>(layout())->addRow(label, edit);
  return edit;
}

void TFormDevTools::LoadTrackingLink() {
  const TMessageContent &content = workspace_.Campaign.Content;
  for (const TLinkResult &link : UpdateLinksResults(content.Links, content.OpenTracking)) {
    const auto item = new QListWidgetItem(
        QString::fromStdString(link.Caption + " [" + std::to_string(link.LinkId) + "]  " + link.Address), links_);
    // CheckedLinks reads the id back from here, so the visible text can change freely.
    item->setData(Qt::UserRole, link.LinkId);
    item->setCheckState(Qt::Unchecked);
  }
}

std::vector<int32_t> TFormDevTools::CheckedLinks() const {
  std::vector<int32_t> links;
  for (int i = 0; i < links_->count(); ++i)
    if (links_->item(i)->checkState() == Qt::Checked) links.push_back(links_->item(i)->data(Qt::UserRole).toInt());
  return links;
}

void TFormDevTools::BtnClick() {
  // Gathers every gap before telling, so that one message names them all; a campaign without
  // recipients ends here too, as its field can't leave 0.
  std::string missing;
  if (recipients_->value() == 0) missing += "\n" + Loc("qsDevToolsNoRecipient");
  if (days_->value() == 0) missing += "\n" + Loc("qsDevToolsNoDay");
  if (CheckedLinks().empty()) missing += "\n" + Loc("qsDevToolsNoLink");
  if (missing.empty()) GenerateTracking();
  else workspace_.Ask.Tell(Loc("qsDevToolsMissing") + missing, Picture::Stopped);
}

void TFormDevTools::GenerateTracking() {
  // Seeded once and kept between runs, so a second simulation goes on in the sequence instead of
  // repeating the first.
  static std::mt19937 random{std::random_device()()};
  std::string file = AssetsFolder() + "mmIP.txt";
  // The user is asked only when the assets have no such file. Without an answer the name stays
  // empty and the dialog stays open, because accept comes later.
  if (!FileExists(file)) file = workspace_.Ask.AskFile({}).value_or("");
  if (file.empty()) return;
  TDataList places;
  places.LoadFromFile(file);
  // Hits start at the first sending, turned from local time into UTC, or at the present when there
  // is none.
  const TDateTime sent = FirstSending(workspace_.Campaign.Preferences);
  const std::string lines = ::GenerateTracking(workspace_.Campaign.Recipients, places,
                                               {.Recipients = recipients_->value(),
                                                .Days = days_->value(),
                                                .MinHits = least_->value(),
                                                .MaxHits = most_->value(),
                                                .Links = CheckedLinks(),
                                                .Start = sent ? LocalToUTC(sent) : UTCTimeNow()},
                                               random);
  accept();
  RebuildResults(workspace_, &lines);
}

void ShowDevTools(TWorkspace &workspace) { TFormDevTools(workspace).ShowModal(); }
