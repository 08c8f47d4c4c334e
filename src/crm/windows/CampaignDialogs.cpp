/*
 * Two dialogs about campaigns: one lets a person tick some and returns them, the other shows the
 * name, dates and links of a single one. The first embeds a frame that lists the campaigns, and
 * asks it for the marked ones both to enable OK and to give the result. The second is filled
 * completely in its constructor, from campaign views that live only there.
 */
#include "crm/windows/CampaignDialogs.h"
#include "shared/Ask.h"
#include "shared/Loc.h"
#include "ui/Icons.h"
#include "ui/Look.h"
#include "ui/Named.h"
#include "ui/OkCancel.h"
#include "ui/RichText.h"
#include "workspace/Workspace.h"
#include "workspace/windows/SelCmpFrame.h"
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <QTreeWidget>
#include <QVBoxLayout>

TSelectCampaignCRM::TSelectCampaignCRM(TWorkspace &workspace)
    : TTradForm("SelectCampaignCRM"), frame_(new TSelCmpFrame(workspace.Jobs, workspace.Folders.ApplicationData())) {
  const auto message = Named<QLabel>("LabelMessage");
  message->setWordWrap(true);
  const auto [buttons, ok] = MakeOkCancel(*this, [this] { done(Modal::Ok); });
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Group);
  column->addWidget(message);
  column->addWidget(frame_, 1);
  column->addWidget(buttons);
  const auto look = new QTimer(this); // ticks tell nobody
  // Asks ten times a second, so OK follows a tick within about 100 ms. With `ok` as its context,
  // the connection ends together with the button.
  connect(look, &QTimer::timeout, ok, [this, ok] { ok->setEnabled(!frame_->GetMarkedCampaigns().empty()); });
  look->start(100);
  // Disabled until the timer first finds a marked campaign.
  ok->setEnabled(false);
  TradControls();
  frame_->Execute({.CampaignsFolder = workspace.Folders.Campaigns,
                   .OpenCampaign = workspace.Campaign.Folder,
                   .Ticks = true,
                   .StatusLine = true});
  frame_->setFocus();
  setMinimumSize(480, 480);
}

// Cancelling gives an empty list, whatever was ticked.
std::vector<std::string> TSelectCampaignCRM::Execute() {
  return ShowModal() == Modal::Ok ? frame_->GetMarkedCampaigns() : std::vector<std::string>();
}

TCampaignDetail::TCampaignDetail(TCRM &crm, int64_t campaign) : TTradForm("CampaignDetail") {
  TCampaignViews campaigns(crm);
  const auto info = campaigns.GetInfoCampaignByIDCa(campaign);
  const auto facts = new QFormLayout;
  const auto add = [&](const char *name, const std::string &text) {
    const auto label = Named<QLabel>(name);
    const auto value = new QLabel(QString::fromStdString(text));
    // A name may hold characters that look like markup; they are shown as they are.
    value->setTextFormat(Qt::PlainText);
    value->setWordWrap(true);
    facts->addRow(label, value);
  };
  // A campaign that is not found gets no facts, but the list of links is built all the same.
  if (info) {
    add("LCampaign", info->Name);
    add("LDateC", GetDateCRMFormated(info->Made, true));
    // NeverSent is a marker and not a date, so it has to be caught before the formatting.
    add("LDateE", info->Sent == TCRM::NeverSent ? Loc("qsCRMNoSentF") : GetDateCRMFormated(info->Sent, true));
  }
  const auto links = Named<QTreeWidget>("DVLien");
  links->setRootIsDecorated(false);
  links->setHeaderLabels({QString::fromStdString(Loc("qsCRMLink")), QString::fromStdString(Loc("qsCRMEvent"))});
  links->header()->setStretchLastSection(false);
  links->header()->setSectionResizeMode(0, QHeaderView::Stretch);
  for (const TCrmLink &link : campaigns.LinksOf(campaign, true)) {
    const auto item = new QTreeWidgetItem(links);
    item->setIcon(0, Icon(link.Role == LinkRole::Opening        ? "envelope-open"
                          : link.Role == LinkRole::Unsubscribes ? "sign-out"
                                                                : "link-simple",
                          Tone::Muted));
    item->setText(0, QString::fromStdString(link.Text));
    // The column stretches with the window and may be too narrow for a long link; the tip holds
    // the whole text.
    item->setToolTip(0, PlainTip(item->text(0)));
    item->setText(1, QString::number(link.Hits));
    item->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
  }
  const auto buttons = new QDialogButtonBox;
  const auto ok = buttons->addButton("", QDialogButtonBox::AcceptRole);
  ok->setObjectName("OkBut");
  ok->setDefault(true);
  connect(buttons, &QDialogButtonBox::accepted, this, [this] { done(Modal::Ok); });
  const auto column = new QVBoxLayout(this);
  column->setSpacing(Space::Row);
  column->addLayout(facts);
  column->addWidget(links, 1);
  column->addWidget(buttons);
  TradControls();
  resize(560, 400);
}
