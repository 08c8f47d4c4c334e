// Hands the cells of a grid to Qt's table view. It keeps nothing itself: the grid is asked for each cell that is drawn.
#pragma once
#include <QAbstractTableModel>
#include <functional>

class TCustomGrille;

class TGridModel : public QAbstractTableModel {
  Q_OBJECT
public:
  explicit TGridModel(TCustomGrille &grid);
  int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : rows_; }
  int columnCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : columns_; }
  QVariant data(const QModelIndex &index, int role) const override;
  bool setData(const QModelIndex &index, const QVariant &value, int role) override;
  QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
  Qt::ItemFlags flags(const QModelIndex &index) const override;

  /// Tells the view of rows that came or went at the end: what it knows of the others stays.
  void SetRows(int rows);
  /// `change` adds or removes the column that the section shows.
  void InsertSection(int section, const std::function<void()> &change);
  void RemoveSection(int section, const std::function<void()> &change);

private:
  TCustomGrille &grid_;
  int rows_ = 0, columns_ = 1;
  int filled_ = 0; ///< rows that still have content: screen readers ask while the others go
};
