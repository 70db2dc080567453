#include "gui/form.h"

#include <QApplication>
#include <QBoxLayout>
#include <QButtonGroup>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QShowEvent>
#include <QStyle>
#include <utility>
namespace ovx::form {
namespace {

template <class Value>
Row with(Row row, Value Row::*member, Value value) {
    row.*member = std::move(value);
    return row;
}
Rule both(Rule a, Rule b) {
    if (!a || !b) return a ? a : b;
    return [a, b] { return a() && b(); };
}
QAbstractButton* asSwitch(QWidget* field) {
    auto* button = qobject_cast<QAbstractButton*>(field);
    return button && button->isCheckable() ? button : nullptr;
}
QBoxLayout* lineIn(QWidget* box) {
    auto* line = new QHBoxLayout(box);
    line->setContentsMargins({});
    return line;
}
void keepLeft(QBoxLayout& line) {
    for (int i = 0; i < line.count(); ++i)
        if (line.itemAt(i)->expandingDirections() & Qt::Horizontal) return;
    line.addStretch();
}

// Of these rows and those within them, each with its indent. Columns align theirs themselves.
using Labels = std::vector<std::pair<QWidget*, int>>;
void gatherLabels(const QFormLayout& rows, int indent, Labels& labels) {
    for (int row = 0; row < rows.rowCount(); ++row) {
        if (const auto* label = rows.itemAt(row, QFormLayout::LabelRole)) labels.emplace_back(label->widget(), indent);
        const auto* part = rows.itemAt(row, QFormLayout::SpanningRole);
        const auto* inner = part ? qobject_cast<QFormLayout*>(part->widget()->layout()) : nullptr;
        if (!inner) continue;
        const int frame = part->widget()->contentsMargins().left();
        gatherLabels(*inner, indent + frame + inner->contentsMargins().left(), labels);
    }
}

class ScrollArea : public QScrollArea {
public:
    // The Tab key scrolls by itself, but an Alt key would change what nobody sees. What is clicked keeps its place.
    explicit ScrollArea(QWidget* parent) : QScrollArea(parent) {
        connect(qApp, &QApplication::focusChanged, this, [this](const QWidget* before, QWidget* now) {
            if (before && isAncestorOf(now) && !QApplication::mouseButtons()) ensureWidgetVisible(now);
        });
    }
    ~ScrollArea() override { qApp->disconnect(this); }

    QSize sizeHint() const override { return widget()->sizeHint(); }
    // No window outgrows the screen: 19 lines are the room for what stands beside it, such as the sheet's tree.
    QSize minimumSizeHint() const override {
        const int whole = widget()->minimumSizeHint().width() + style()->pixelMetric(QStyle::PM_ScrollBarExtent);
        return {std::min(whole, screen()->availableSize().width() - 19 * fontMetrics().height()),
                std::min(sizeHint().height(), QScrollArea::minimumSizeHint().height())};
    }
    bool hasHeightForWidth() const override { return false; }
};

}  // namespace

Row Row::when(Rule usable) const { return with(*this, &Row::rule, both(rule, std::move(usable))); }
Row Row::under(Rows rows) const { return with(*this, &Row::below, std::move(rows)); }
Row Row::beside(Rows fields) const { return with(*this, &Row::besides, std::move(fields)); }
Row Row::master() const { return with(*this, &Row::isMaster, true); }
Row Row::titled(Shown text) const { return with(*this, &Row::title, std::move(text)); }
Row Row::named(QString text) const { return with(*this, &Row::name, std::move(text)); }

void Form::setRows(const Rows& rows, const Rule& usable) {
    Rows ruled;
    for (const Row& row : rows) ruled.push_back(row.isMaster ? row : row.when(usable));
    layOut(ruled, this);
    alignLabels(*this);
    refresh();
}

void Form::refresh() {
    const bool before = std::exchange(isRefreshing_, true);
    for (const Action& show : shows_) show();
    isRefreshing_ = before;
    applyRules();
}
void Form::applyRules() {
    for (const Action& follow : follows_) follow();
}
void Form::perform(const Action& action) {
    action();
    refresh();
    onChange();
}
void Form::showEvent(QShowEvent* event) {
    if (!event->spontaneous()) refresh();
}

Action Form::storing(Action store) {
    return [this, store] {
        if (isRefreshing_) return;
        store();
        applyRules();
        onChange();
    };
}
QButtonGroup& Form::buttonsOf(const void* setting) {
    QButtonGroup*& buttons = buttonGroups_[setting];
    if (!buttons) buttons = new QButtonGroup(this);
    return *buttons;
}
void Form::enableWhen(QWidget* widget, const Rule& usable) {
    if (usable) onEveryChange([=] { widget->setEnabled(usable()); });
}

// --- Layout ---

QWidget* Form::layOut(const Rows& rows, QWidget* box, const QString& name) {
    auto* layout = new QFormLayout(box);
    layout->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    layout->setHorizontalSpacing(fontMetrics().height() * 5 / 6);
    layout->setLabelAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    if (box != this && !qobject_cast<QGroupBox*>(box)) layout->setContentsMargins({});
    for (const Row& row : rows) addRow(*layout, row, name);
    return box;
}

QWidget* Form::layOutColumn(const Rows& rows) {
    QWidget* column = layOut(rows, new QWidget(this));
    alignLabels(*column);
    if (const auto parts = column->findChildren<QWidget*>(Qt::FindDirectChildrenOnly);
        std::ranges::all_of(parts, [](QWidget* part) { return qobject_cast<QGroupBox*>(part); })) {
        delete column->layout();  // frames fill their column, so that both end on one line
        auto* stack = new QVBoxLayout(column);
        stack->setContentsMargins({});
        for (QWidget* part : parts) stack->addWidget(part);
    }
    return column;
}

QWidget* Form::layOutAcross(const Rows& rows, const QString& name) {
    auto* box = new QWidget(this);
    QBoxLayout* line = lineIn(box);
    for (const Row& row : rows) {
        QWidget* field = makeField(row, name);
        enableWhen(field, row.rule);
        line->addWidget(field);
    }
    keepLeft(*line);
    return box;
}

QWidget* Form::makeField(const Row& row, const QString& name) {
    QWidget* field = row.make(*this);
    QWidget* focused = field->focusProxy() ? field->focusProxy() : field;
    if (auto* button = qobject_cast<QAbstractButton*>(field)) {
        button->setAccessibleName(row.name);
        if (row.title) onEveryChange([button, title = row.title] { button->setText(toQt(title())); });
    } else if (focused->focusPolicy() != Qt::NoFocus && !qobject_cast<QLabel*>(field)) {
        const QString own = withoutAltKey(row.name.isEmpty() ? row.label : row.name);
        focused->setAccessibleName(own.isEmpty() ? name : own);
    }
    return field;
}

void Form::addRow(QFormLayout& layout, const Row& row, const QString& name) {
    QLabel* label = row.label.isEmpty() ? nullptr : new QLabel(row.label, this);
    QWidget* field = makeField(row, name);
    QWidget *left = label, *right = field;
    if (label) {
        label->setTextFormat(Qt::PlainText);
        label->setBuddy(field);
    }

    // What depends on a check box goes by its text and follows its state.
    QAbstractButton* toggle = asSwitch(field);
    const Rule dependent = toggle ? both([toggle] { return toggle->isChecked(); }, row.rule) : row.rule;
    const QString nameOfDependent = toggle ? withoutAltKey(toggle->text()) : name;

    if (!row.besides.empty() && toggle) {
        left = field;
        right = layOutAcross(row.besides, nameOfDependent);
    } else if (!row.besides.empty()) {
        right = new QWidget(this);
        QBoxLayout* line = lineIn(right);
        line->addWidget(field);
        line->addWidget(layOutAcross(row.besides, nameOfDependent), 0, Qt::AlignTop | Qt::AlignLeft);
        keepLeft(*line);
    }
    if (left) enableWhen(left, row.rule);
    enableWhen(right, right == field ? row.rule : dependent);

    if (left && !row.isWide) {
        layout.addRow(left, right);
    } else {
        if (left) layout.addRow(left);
        layout.addRow(right);
    }
    if (!row.below.empty()) {
        const int indent =
            style()->pixelMetric(QStyle::PM_IndicatorWidth) + style()->pixelMetric(QStyle::PM_CheckBoxLabelSpacing);
        QWidget* box = layOut(row.below, new QWidget(this), nameOfDependent);
        box->layout()->setContentsMargins(indent, 0, 0, 0);
        enableWhen(box, dependent);
        layout.addRow(box);
    }
}

// Fields begin at one line throughout the form, whatever their group. A very long label does not push all others.
void Form::alignLabels(const QWidget& box) {
    const int most = fontMetrics().averageCharWidth() * longestAlignedLabel;
    Labels labels;
    gatherLabels(static_cast<const QFormLayout&>(*box.layout()), 0, labels);
    int edge = 0;
    for (const auto& [label, indent] : labels)
        if (const int end = indent + label->sizeHint().width(); end <= most) edge = std::max(edge, end);
    for (const auto& [label, indent] : labels)
        label->setMinimumWidth(std::max(label->sizeHint().width(), edge - indent));
}

QWidget* scrolling(QWidget* content, QWidget* parent) {
    auto* area = new ScrollArea(parent);
    area->setFrameShape(QFrame::NoFrame);
    area->setFocusPolicy(Qt::NoFocus);
    area->setWidgetResizable(true);
    area->setWidget(content);
    content->setAutoFillBackground(false);
    area->viewport()->setAutoFillBackground(false);
    return area;
}

// --- Rows of rows ---

Row group(const QString& title, const Rows& rows) {
    return {{}, [=](Form& form) { return form.layOut(rows, new QGroupBox(title, &form), withoutAltKey(title)); }};
}
Row section(const Rows& rows) {
    return {{}, [=](Form& form) { return form.layOut(rows, new QWidget(&form)); }};
}
Row columns(const Rows& left, const Rows& right) {
    const auto make = [=](Form& form) {
        auto* box = new QWidget(&form);
        QBoxLayout* line = lineIn(box);
        line->setSpacing(form.fontMetrics().height() * 5 / 4);
        for (const Rows* rows : {&left, &right}) line->addWidget(form.layOutColumn(*rows), 1);
        return box;
    };
    return {{}, make};
}
Row across(const QString& label, const Rows& fields) {
    return {label, [=](Form& form) { return form.layOutAcross(fields); }};
}

}  // namespace ovx::form
