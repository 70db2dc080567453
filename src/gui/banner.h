#pragma once
#include <QWidget>

#include "gui/icons.h"
namespace ovx {

// The product's colours along one edge of a window: across its top with the product's name, or down its side with an
// icon.
class Banner : public QWidget {
public:
    Banner(Qt::Orientation orientation, QWidget* parent);
    void setIcon(Icon icon);

private:
    void paintEvent(QPaintEvent*) override;

    const bool isAcross_;
    Icon icon_ = Icon::program;
};

QFont headingFont(const QWidget& widget);

}  // namespace ovx
