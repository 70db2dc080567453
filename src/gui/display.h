#pragma once
#include <QApplication>
#include <memory>
#include <string>
namespace ovx {

// Qt's application object, on the user's display. Null, with the reason, where none answers: Qt by itself would abort
// the process there. Call it before other threads begin.
std::unique_ptr<QApplication> openDisplay(std::string& whyNot);

}  // namespace ovx
