#include "exchange/lists/windows/FilePage.h"
#include "base/Files.h"
#include "base/Paths.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include "ui/FileDialogs.h"
#include "ui/Look.h"
#include "ui/PostOnce.h"
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

TFilePage::TFilePage(std::string folder, std::string name)
    : folder_(std::move(folder)), name_(std::move(name)), file_(new QLineEdit), table_(new QLineEdit),
      tableLabel_(new QLabel), news_(new QLabel), erase_(new QCheckBox), opens_(new QCheckBox) {
  const auto label = new QLabel;
  label->setObjectName("lblFileName");
  label->setBuddy(file_);
  file_->setObjectName("FileNameEdit");
  const auto browse = new QPushButton;
  browse->setObjectName("BrowseBtn");
  browse->setAutoDefault(false);
  const auto row = new QHBoxLayout;
  row->setSpacing(Space::Near);
  row->addWidget(file_, 1);
  row->addWidget(browse);
  tableLabel_->setObjectName("lblTableName");
  tableLabel_->setBuddy(table_);
  table_->setObjectName("TableNameCombo");
  news_->setObjectName("lblExists");
  news_->setWordWrap(true);
  erase_->setObjectName("EraseCheck");
  opens_->setObjectName("AutoOpenFileCheck");
  const auto column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(Space::Near);
  column->addWidget(label);
  column->addLayout(row);
  column->addWidget(news_);
  column->addWidget(erase_);
  column->addSpacing(Space::Near);
  column->addWidget(tableLabel_);
  column->addWidget(table_);
  column->addWidget(opens_);
  column->addStretch();
  setFocusProxy(file_);
  connect(browse, &QPushButton::clicked, this, [this] { PostOnce(this, "file", [this] { EnterFileName(); }); });
  connect(file_, &QLineEdit::textChanged, this, &TFilePage::Update);
  connect(erase_, &QCheckBox::toggled, this, &TFilePage::Update);
}

void TFilePage::SetFormat(ExportFormat format) {
  const std::string before = InfoOf(format_).Extension, extension = InfoOf(format).Extension;
  format_ = format;
  std::string name = FileName();
  if (name.empty()) name = AddEndSlash(folder_) + name_ + before;
  if (name.ends_with(before)) name = name.substr(0, name.size() - before.size()) + extension;
  file_->setText(QString::fromStdString(name));
  Update();
}

std::string TFilePage::FileName() const { return Trim(file_->text().toStdString()); }

void TFilePage::EnterFileName() {
  TFileDialog dialog{.filter = FilterOfKinds(InfoOf(format_).Kinds),
                     .save = true,
                     .start = FileName().empty() ? folder_ : FileName(),
                     .defaultExtension = std::string(InfoOf(format_).Extension).substr(1),
                     .asksToReplace = false};
  const std::optional<std::string> file = OpenSaveFileDialog(this, dialog);
  if (!file) return;
  folder_ = FolderOf(*file);
  file_->setText(QString::fromStdString(*file));
}

void TFilePage::Update() {
  const bool isWorkbook = format_ == ExportFormat::Excel, exists = FileExists(FileName());
  if (!exists) erase_->setChecked(false);
  erase_->setVisible(exists && !isWorkbook);
  const char *news = isWorkbook            ? "qsExportReplacesWorkbook"
                     : erase_->isChecked() ? "qsExportReplaces"
                                           : "qsExportAdds";
  news_->setText(QString::fromStdString(exists ? Loc(news) : HasFile() ? "" : Loc("qsExportNoFolder")));
  news_->setVisible(!news_->text().isEmpty());
  tableLabel_->setVisible(isWorkbook);
  table_->setVisible(isWorkbook);
  table_->setPlaceholderText(QString::fromStdString(MakeTableName(FileName())));
  emit Changed();
}

void TFilePage::Apply(TExportOptions &options) const {
  options.FileName = FileName();
  options.Erase = erase_->isChecked();
  options.TableName = Trim(table_->text().toStdString());
}

bool TFilePage::IsOpenedAtEnd() const { return opens_->isChecked(); }

bool TFilePage::HasFile() const {
  const std::string name = FileName();
  return name.starts_with('/') && !FileNameOf(name).empty() && !DirectoryExists(name) &&
         DirectoryExists(FolderOf(name));
}

bool TFilePage::ReplacesWorkbook() const { return format_ == ExportFormat::Excel && FileExists(FileName()); }
