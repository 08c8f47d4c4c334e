// The page of the people who aren't written to: blacklists, bounces, complaints.
#pragma once
#include "workspace/windows/MainPage.h"

enum class ExportScope;
class TListView;
class TPoolView;

class TListsPage : public TMainPage {
  Q_OBJECT
public:
  explicit TListsPage(TWorkspace &workspace);

  std::vector<QAction *> EditActions() override;
  void Entered() override;
  bool MayLeave() override;
  /// Changes that aren't saved are asked about, and then the person stays to see what became of them.
  bool MayTurn() override;

private:
  QWidget *MakePool();
  void PoolChanged();
  void ExportToDatabase(const TListView &view, bool markedOnly);
  void Export(const TListView &view, ExportScope scope);
  void Collect(const QString &source);
  void CollectMessageFiles(bool keep);
  void CollectRouting(bool keep);
  void CollectAbuses();
  void HelpDNLKDW();
  void AddView(TListView *view, const char *tab);
  TListView *View() const;

  std::vector<TListView *> views_; // in the order of the tabs
  TListView *shown_ = nullptr;
  TPoolView *pool_;
  std::string messageFolder_; // the last one that bounces were collected from
};
