// The tracked links of the open campaign, with their hits.
#pragma once
#include "reports/LinkResults.h"
#include "ui/grids/CustomGrille.h"

class TLinkResultsGrid : public TCustomGrille {
  Q_OBJECT
public:
  TLinkResultsGrid();
  /// With the number of hits, or of people.
  void ShowLinks(std::vector<TLinkResult> links, bool isPeople = false);
  const std::vector<TLinkResult> &Links() const { return links_; }
  std::string GetCellText(const TCol &col, int row) const override;

protected:
  void resizeEvent(QResizeEvent *event) override;

private:
  std::string Fitted(const TLinkResult &link, int width) const;
  std::vector<TLinkResult> links_;
};
