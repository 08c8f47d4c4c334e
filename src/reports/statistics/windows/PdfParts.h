// Makes one PDF document of pages of others, several on a sheet. They stay what they were: texts can be searched and copied,
// and nothing blurs.
#pragma once
#include <QByteArray>
#include <QRectF>
#include <string>
#include <vector>

struct TPdfPart {
  const QByteArray *Document;
  int Page;     // from 0
  QRectF Place; // on the sheet, in points from its top left; of the page's shape
};

/// Gives the document. Throws ETovarelle.
std::string JoinPdf(const std::string &title, const QSizeF &paper, const std::vector<std::vector<TPdfPart>> &sheets);
