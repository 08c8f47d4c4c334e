// Makes small .xlsx files: the rows of each sheet are given as XML, "<row><c><v>1</v></c></row>".
#pragma once
#include "shared/Archive.h"
#include <string>
#include <vector>

struct TSheetXml {
  std::string Name, Rows, Attributes = {}, BehindRows = {};
};

inline void WriteWorkbook(const std::string &path, const std::vector<TSheetXml> &sheets, const std::string &texts = "",
                          const std::string &styles = "", const std::string &properties = "") {
  const std::string type = "http://schemas.openxmlformats.org/officeDocument/2006/relationships/";
  const std::string relations = "<Relationships>", end = "</Relationships>";
  const auto relation = [&](const std::string &id, const std::string &kind, const std::string &target) {
    return "<Relationship Id=\"" + id + "\" Type=\"" + type + kind + "\" Target=\"" + target + "\"/>";
  };
  std::string workbook = "<workbook>" + properties + "<sheets>", targets = relations;
  std::vector<std::string> files;
  for (size_t i = 0; i < sheets.size(); ++i) {
    const std::string id = "rId" + std::to_string(i);
    workbook += "<sheet name=\"" + sheets[i].Name + "\" r:id=\"" + id + "\" " + sheets[i].Attributes + "/>";
    targets += relation(id, "worksheet", "worksheets/sheet" + std::to_string(i) + ".xml");
    files.push_back("<worksheet><sheetData>" + sheets[i].Rows + "</sheetData>" + sheets[i].BehindRows + "</worksheet>");
  }
  workbook += "</sheets></workbook>";
  targets += relation("t", "sharedStrings", "sharedStrings.xml") + relation("s", "styles", "styles.xml") + end;
  const std::string package = relations + relation("w", "officeDocument", "xl/workbook.xml") + end;
  const std::string allTexts = "<sst>" + texts + "</sst>", allStyles = "<styleSheet>" + styles + "</styleSheet>";
  std::vector<TArchiveEntry> entries{{"_rels/.rels", package},
                                     {"xl/workbook.xml", workbook},
                                     {"xl/_rels/workbook.xml.rels", targets},
                                     {"xl/sharedStrings.xml", allTexts},
                                     {"xl/styles.xml", allStyles}};
  for (size_t i = 0; i < files.size(); ++i)
    entries.push_back({"xl/worksheets/sheet" + std::to_string(i) + ".xml", files[i]});
  CompressStreams(path, entries, {.method = CompressionMethod::Stored});
}
