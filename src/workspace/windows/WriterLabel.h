// One quiet line of the main window: which colleague is changing the campaign that is open here.
#pragma once
#include <QLabel>

class TCampaignWatch;

class TWriterLabel : public QLabel {
public:
  explicit TWriterLabel(const TCampaignWatch &watch);
};
