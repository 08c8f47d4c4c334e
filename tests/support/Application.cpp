// Jobs need an event loop, which needs an application; errors need their texts.
#include "shared/Loc.h"
#include <QCoreApplication>
#include <gtest/gtest.h>
#include <memory>

namespace {
class TApplicationEnvironment : public testing::Environment {
public:
  void SetUp() override {
    application_ = std::make_unique<QCoreApplication>(count_, arguments_);
    LoadLanguage();
  }
  void TearDown() override { application_.reset(); }

private:
  int count_ = 1;
  char name_[5] = "test";
  char *arguments_[2] = {name_, nullptr};
  std::unique_ptr<QCoreApplication> application_;
};
const auto *const environment = testing::AddGlobalTestEnvironment(new TApplicationEnvironment);
} // namespace
