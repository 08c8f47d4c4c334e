// The tracked links of the open campaign, with their hits.
#pragma once
#include "reports/LinkResults.h"
#include "ui/grids/CustomGrille.h"

class TLinkResultsGrid : public TCustomGrille {
  Q_OBJECT
public:
  TLinkResultsGrid();
  void ShowLinks(std::vector<TLinkResult> links);
  const std::vector<TLinkResult> &Links() const { return links_; }
  std::string GetCellText(const TCol &col, int row) const override;

protected:
  void resizeEvent(QResizeEvent *event) override;

private:
  std::vector<TLinkResult> links_;
};
