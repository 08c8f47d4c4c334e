// The properties of a picture in the message, and work on its file: lighter, mirrored, cropped, in another size, or back to
// how it came. What is done to the file holds at once; the properties hold with OK.
#pragma once
#include "composition/PictureJobs.h"
#include "composition/PictureProperties.h"
#include "composition/PictureSource.h"
#include "ui/TradForm.h"
#include <QImage>
#include <QTimer>
#include <memory>
#include <optional>

namespace Ui {
class ImgInsertForm;
}

class TImgInsertForm : public TTradForm {
  Q_OBJECT
public:
  /// Without properties it is for a picture that isn't in the message yet, where `room` is how wide it may be.
  TImgInsertForm(TSession &session, const TInternetContext &internet, std::optional<TPictureProperties> picture,
                 int room = TPictureProperties::UsualWidth);
  ~TImgInsertForm() override;

  /// Hears of each new file of the picture.
  std::function<void(const TPictureProperties &picture)> OnFileChanged;
  /// Only for work on the file.
  void HideProperties();
  const TPictureProperties &Picture() const { return picture_; }

  /// Its file is to stay as large as it is.
  bool KeepsFile() const;

private:
  /// What is seen of a file, read in the background.
  struct TLook {
    std::string File, Error;
    TPictureInfo Info;
    int64_t Bytes = 0;
    QImage Small, ForCrop;
    TPictureTransforms Transforms;
  };
  struct TMade {
    std::string File, Error;
  };

  void accept() override;
  void reject() override;
  void LanguageChanged() override;
  void NameCancel();
  void FillLists();
  void ConnectProperties();
  void ConnectSize();
  void ConnectEdition();
  void ShowSize();
  void Browse();
  void SourceChanged();
  void Examine(const std::string &file);
  void Examined(const TLook &look);
  void ShowPreview();
  void EnableEdition();
  bool CanEditFile() const;
  void ApplyTransformation();
  void CropImage();
  void StartJob(const TPictureOrder &order);
  void JobDone(const TMade &made, const TPictureOrder &order);
  std::optional<QSize> NewFileSize() const;
  QSize FileSize() const;

  std::unique_ptr<Ui::ImgInsertForm> ui_;
  TSession &session_;
  TPictureSource source_;
  TPictureProperties picture_;
  const TPictureProperties before_;
  const bool isNew_;
  const int room_;
  std::string file_; // of the picture; empty while there is none
  std::optional<TLook> look_;
  QTimer TimerWaitChange_;
  bool isApplied_ = false; // the message shows a file that was made here
  TJobHandle looking_, job_;
  bool hasProperties_ = true, isWorking_ = false, acceptsWhenFound_ = false;
};
