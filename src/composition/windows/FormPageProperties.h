// The colours, the background picture and the margins of the message's page, with a preview.
#pragma once
#include "composition/PageProperties.h"
#include "ui/TradForm.h"
#include <QTimer>
#include <functional>
#include <memory>

namespace Ui {
class FormPageProperties;
}

class TFormPageProperties : public TTradForm {
  Q_OBJECT
public:
  TFormPageProperties(const TPageProperties &page, std::string &folder);
  ~TFormPageProperties() override;
  TPageProperties Values() const;

  /// The copy of a picture of the web. Where there is none yet, it is fetched, and `PictureFetched` called.
  std::function<std::string(const std::string &address)> PictureFile;
  void PictureFetched() { ShowPicture(); }

private:
  void ShowPicture();
  std::unique_ptr<Ui::FormPageProperties> ui_;
  QTimer typed_;
};
