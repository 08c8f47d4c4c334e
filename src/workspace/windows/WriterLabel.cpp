/*
 * Shows the watch's text about the writer each time the watch reports a change, and is hidden
 * while that text is empty, as it is at first.
 */
#include "workspace/windows/WriterLabel.h"
#include "ui/Look.h"
#include "workspace/CampaignWatch.h"

TWriterLabel::TWriterLabel(const TCampaignWatch &watch) {
  setObjectName("CampaignWriter");
  setTextFormat(Qt::PlainText);
  setForegroundRole(QPalette::PlaceholderText);
  setContentsMargins(Space::Row, Space::Tight, Space::Row, Space::Near);
  const auto show = [this, &watch] {
    setText(QString::fromStdString(watch.WriterText()));
    setVisible(!text().isEmpty());
  };
  hide();
  connect(&watch, &TCampaignWatch::WriterChanged, this, show);
}
