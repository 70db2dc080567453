// The kinds of row that show or edit something.
#include <QBoxLayout>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDateEdit>
#include <QFontDatabase>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QRegularExpressionValidator>
#include <QScrollBar>
#include <QStringListModel>
#include <QWheelEvent>
#include <memory>

#include "gui/form.h"
namespace ovx::form {
namespace {

QLabel* wrappedLabel(const QString& text, Form& form) {
    auto* label = new QLabel(text, &form);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    return label;
}

class TextBox : public QPlainTextEdit {
public:
    TextBox(int lineCount, Form& form) : QPlainTextEdit(&form), lineCount_(lineCount) { setTabChangesFocus(true); }
    QSize sizeHint() const override {
        const int line = fontMetrics().lineSpacing();
        return {line * 12, line * lineCount_ + 2 * (frameWidth() + int(document()->documentMargin())) + 2};
    }
    QSize minimumSizeHint() const override { return sizeHint(); }

    // Unlike `toPlainText` it keeps no-break spaces.
    QString textWith(const QString& lineEnd) const {
        return document()
            ->toRawText()
            .replace(QChar::ParagraphSeparator, lineEnd)
            .replace(QChar::LineSeparator, lineEnd);
    }
    void showText(const std::string& text) {
        const QString wanted = toQt(text).replace("\r\n", "\n");
        if (wanted != textWith("\n")) setPlainText(wanted);
    }

private:
    const int lineCount_;
};

// The wheel that scrolls a page changes no setting on its way.
class DropDown : public QComboBox {
public:
    explicit DropDown(Form& form) : QComboBox(&form) {
        setFocusPolicy(Qt::StrongFocus);
        setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
        setMinimumContentsLength(16);
        setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        setModel(model_);
    }
    void offer(const std::vector<std::string>& texts) {
        QStringList wanted;
        for (const std::string& text : texts) wanted.push_back(toQt(text));
        if (wanted != model_->stringList()) model_->setStringList(wanted);
    }

private:
    void wheelEvent(QWheelEvent* event) override { hasFocus() ? QComboBox::wheelEvent(event) : event->ignore(); }
    QStringListModel* model_ = new QStringListModel(this);
};

void showInLine(QLineEdit& edit, const QString& text) {
    if (edit.text() == text) return;
    edit.setText(text);
    if (!edit.hasFocus()) edit.setCursorPosition(0);
}

Row line(const QString& label, const Text& setting, QLineEdit::EchoMode echo) {
    const auto make = [=](Form& form) {
        auto* edit = new QLineEdit(&form);
        edit->setEchoMode(echo);
        const auto show = [=] { showInLine(*edit, toQt(setting.get())); };
        // What is copied from a table or a terminal brings its line end along. Outer blanks count in passwords alone.
        return form.bind(edit, &QLineEdit::textChanged, show, [=] {
            const QString typed = edit->text().remove('\r').remove('\n');
            setting.set((echo == QLineEdit::Normal ? typed.trimmed() : typed).toStdString());
        });
    };
    return {label, make};
}

QPushButton* pushButton(const QString& text, const Action& clicked, Form& form) {
    auto* button = new QPushButton(text, &form);
    button->setAutoDefault(false);
    const QFontMetrics font = button->fontMetrics();  // some styles let a long text touch the frame
    button->setMinimumWidth(
        std::max(button->sizeHint().width(), font.horizontalAdvance(withoutAltKey(text)) + font.height() * 3 / 2));
    button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    QObject::connect(button, &QPushButton::clicked, &form, clicked);
    return button;
}

bool canRun(const ListCommand& command, const ListCtrlEx& list) {
    if (command.kind == ListCommand::open) return list.focusedSelectedIndex().has_value();
    return command.kind == ListCommand::always || command.kind == ListCommand::onAll ||
           list.selectionModel()->hasSelection();
}
// Whatever the command makes of the item that was selected, its place stays so.
void perform(const ListCommand& command, ListCtrlEx& list, Form& form) {
    if (!canRun(command, list)) return;
    const auto place = list.focusedSelectedIndex();
    form.perform([&] { command.run(list); });
    if (place && !list.selectionModel()->hasSelection()) list.selectIndex(*place);
}
int menuSectionOf(const ListCommand& command) {
    if (command.kind == ListCommand::always) return 0;
    return command.kind == ListCommand::open || command.kind == ListCommand::remove ? 1 : 2;
}

void showMenu(const std::vector<ListCommand>& commands, ListCtrlEx& list, Form& form, const QPoint& place) {
    auto* menu = new QMenu(&list);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    for (const int section : {0, 1, 2}) {
        menu->addSeparator();  // none shows at an end
        for (const ListCommand& command : commands) {
            if (menuSectionOf(command) != section) continue;
            const auto run = [command, &list, &form] { perform(command, list, form); };
            menu->addAction(command.menuText.isEmpty() ? command.text : command.menuText, run)
                ->setEnabled(canRun(command, list));
        }
    }
    menu->popup(list.viewport()->mapToGlobal(place));
}

template <class Widget>
Row finished(Row row, const std::function<void(Widget&)>& finish) {
    row.make = [make = row.make, finish](Form& form) {
        auto& made = dynamic_cast<Widget&>(*make(form));
        finish(made);
        return &made;
    };
    return row;
}

// The list with its buttons to the right of it.
QWidget* withCommands(ListCtrlEx* list, const std::vector<ListCommand>& commands, Form& form) {
    if (commands.empty()) return list;
    auto* box = new QWidget(&form);
    auto* layout = new QHBoxLayout(box);
    auto* buttons = new QVBoxLayout;
    layout->setContentsMargins({});
    layout->addWidget(list, 1);
    layout->addLayout(buttons);
    box->setFocusProxy(list);
    for (const ListCommand& command : commands) {
        const Action run = [=, &form] { perform(command, *list, form); };
        QPushButton* button = pushButton(command.text, run, form);
        button->setSizePolicy(QSizePolicy::Minimum, QSizePolicy::Fixed);
        buttons->addWidget(button);
        if (command.kind == ListCommand::open) QObject::connect(list, &ListCtrlEx::doubleClicked, &form, run);
        if (command.kind == ListCommand::remove) list->onDeleteKey = run;
    }
    buttons->addStretch();
    list->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(list, &QWidget::customContextMenuRequested, &form,
                     [=, &form](const QPoint& place) { showMenu(commands, *list, form, place); });
    return box;
}

}  // namespace

Row Row::monospaced() const {
    return finished<QPlainTextEdit>(*this, [](QPlainTextEdit& box) {
        box.setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
        box.setWordWrapMode(QTextOption::WrapAnywhere);
    });
}
Row Row::fitted() const {
    return finished<QComboBox>(*this, [](QComboBox& list) {
        list.setSizeAdjustPolicy(QComboBox::AdjustToContents);
        list.setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    });
}
Row Row::alike(std::vector<QWidget*>& others) const {
    return finished<QPushButton>(*this, [&others](QPushButton& button) {
        const int widest = std::max(button.minimumWidth(), others.empty() ? 0 : others.front()->minimumWidth());
        others.push_back(&button);
        for (QWidget* each : others) each->setMinimumWidth(widest);
    });
}

Row note(const QString& text) {
    return {{}, [=](Form& form) { return wrappedLabel(text, form); }};
}
Row hint(const QString& text) {
    const auto make = [=](Form& form) {
        QLabel* label = wrappedLabel(text, form);
        QPalette palette = label->palette();
        QColor quieter = palette.color(QPalette::Active, QPalette::WindowText);
        quieter.setAlphaF(0.68f);
        for (const auto role : {QPalette::WindowText, QPalette::Text})
            palette.setColor(role, quieter);  // also among grey rows: it tells why one would switch them on
        label->setPalette(palette);
        label->setContentsMargins(0, 0, 0, label->fontMetrics().height() / 2);  // it belongs to what is above it
        return label;
    };
    return {{}, make};
}

Row check(const QString& text, bool& setting) {
    const auto make = [=, &setting](Form& form) {
        auto* box = new QCheckBox(text, &form);
        const auto show = [=, &setting] { box->setChecked(setting); };
        return form.bind(box, &QCheckBox::toggled, show, [=, &setting] { setting = box->isChecked(); });
    };
    return {{}, make};
}
Row radio(const QString& text, const void* setting, Rule isChosen, Action choose) {
    const auto make = [=](Form& form) {
        auto* button = new QRadioButton(text, &form);
        form.buttonsOf(setting).addButton(button);
        const auto show = [=] { button->setChecked(isChosen()); };
        return form.bind(button, &QRadioButton::toggled, show, [=] {
            if (button->isChecked()) choose();
        });
    };
    return {{}, make};
}
Row button(const QString& text, Action action) {
    return {{}, [=](Form& form) {
                return pushButton(
                    text, [action, &form] { form.perform(action); }, form);
            }};
}

Row text(const QString& label, Text setting) { return line(label, setting, QLineEdit::Normal); }
Row password(const QString& label, Text setting) { return line(label, setting, QLineEdit::Password); }

Row number(const QString& label, Number setting) {
    const auto make = [=](Form& form) {
        auto* edit = new QLineEdit(&form);
        const QRegularExpression digits("\\A[0-9]+\\z");
        edit->setValidator(new QRegularExpressionValidator(QRegularExpression("[0-9]*"), edit));
        edit->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        edit->setFixedWidth(edit->fontMetrics().horizontalAdvance("000000000000"));
        const auto show = [=] { showInLine(*edit, QString::number(setting.get())); };
        return form.bind(edit, &QLineEdit::textChanged, show, [=] {
            bool fits = false;
            const std::int64_t value = edit->text().toLongLong(&fits);
            setting.set(!edit->text().contains(digits) ? 0 : fits ? value : std::numeric_limits<std::int64_t>::max());
        });
    };
    return {label, make};
}

Row date(const QString& label, QDate& setting) {
    const auto make = [&setting](Form& form) {
        auto* edit = new QDateEdit(&form);
        edit->setCalendarPopup(true);
        edit->setDisplayFormat("d MMM yyyy");
        edit->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
        const auto show = [=, &setting] { edit->setDate(setting); };
        return form.bind(edit, &QDateEdit::dateChanged, show, [=, &setting] { setting = edit->date(); });
    };
    return {label, make};
}

Row lines(const QString& label, ExtensionList& setting) {
    const auto make = [&setting](Form& form) {
        auto* edit = new TextBox(3, form);
        edit->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        const auto show = [=, &setting] { edit->showText(listToLines(setting)); };
        return form.bind(edit, &QPlainTextEdit::textChanged, show, [=, &setting] {
            setting = linesToList(edit->textWith("\n").replace(',', '\n').toStdString());
        });
    };
    return {label, make};
}
Row paragraphs(const QString& label, Text setting) {
    const auto make = [=](Form& form) {
        auto* edit = new TextBox(4, form);
        const auto show = [=] { edit->showText(setting.get()); };
        return form.bind(edit, &QPlainTextEdit::textChanged, show,
                         [=] { setting.set(edit->textWith("\r\n").toStdString()); });
    };
    return {label, make, true};
}

Row choice(const QString& label, Text setting, Offers offers) {
    const auto make = [=](Form& form) {
        auto* list = new DropDown(form);
        const auto offered = std::make_shared<std::vector<std::string>>();  // with their bytes, be they UTF-8 or not
        const auto show = [=] {
            list->offer(*offered = offers.get());
            const QString wanted = toQt(setting.get());
            const int exact = list->findText(wanted);
            list->setCurrentIndex(exact >= 0 ? exact : list->findText(wanted, Qt::MatchFixedString));
        };
        return form.bind(list, &QComboBox::currentIndexChanged, show, [=] {
            if (list->currentIndex() >= 0) setting.set((*offered)[list->currentIndex()]);
        });
    };
    return {label, make};
}
Row choiceAt(const QString& label, Number position, Offers offers) {
    const auto make = [=](Form& form) {
        auto* list = new DropDown(form);
        const auto show = [=] {
            list->offer(offers.get());
            list->setCurrentIndex(position.get() < list->count() ? int(position.get()) : -1);
        };
        return form.bind(list, &QComboBox::currentIndexChanged, show, [=] {
            if (list->currentIndex() >= 0) position.set(list->currentIndex());
        });
    };
    return {label, make};
}

Row shown(const QString& label, Shown text) {
    const auto make = [=](Form& form) {
        auto* edit = new QLineEdit(&form);
        edit->setReadOnly(true);
        QPalette palette = edit->palette();  // it does not invite typing
        palette.setColor(QPalette::Base, palette.color(QPalette::Window));
        edit->setPalette(palette);
        form.onEveryChange([=] { showInLine(*edit, toQt(text())); });
        return edit;
    };
    return {label, make};
}
Row shownLines(const QString& label, Shown text, Height height) {
    const auto make = [=](Form& form) {
        auto* edit = new TextBox(4, form);
        edit->setReadOnly(true);
        edit->setTabStopDistance(edit->fontMetrics().averageCharWidth() * 30);
        if (height == Height::fixed) edit->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        edit->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
        form.onEveryChange([=] {
            const int position = edit->verticalScrollBar()->value();
            edit->showText(text());
            edit->verticalScrollBar()->setValue(position);
        });
        return edit;
    };
    return {label, make, true};
}
Row status(Shown text) {
    const auto make = [=](Form& form) {
        QLabel* label = wrappedLabel({}, form);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        form.onEveryChange([=] { label->setText(toQt(text()).remove('\r')); });
        return label;
    };
    return {{}, make};
}
Row progress(std::function<int()> percent) {
    const auto make = [=](Form& form) {
        auto* bar = new QProgressBar(&form);
        bar->setAccessibleName("Completed");
        form.onEveryChange([=] { bar->setValue(percent()); });
        return bar;
    };
    return {{}, make};
}

Row list(const QString& label, const ListLook& look, std::function<ListItems()> items,
         const std::vector<ListCommand>& commands) {
    const auto make = [=](Form& form) {
        auto* list = new ListCtrlEx(look, &form);
        form.onRefresh([=] { list->setItems(items()); });
        return withCommands(list, commands, form);
    };
    return {label, make, true};
}
Row list(const QString& label, const ListLook& look, ListCtrlEx*& made, const std::vector<ListCommand>& commands) {
    const auto make = [=, &made](Form& form) {
        made = new ListCtrlEx(look, &form);
        made->onChecked = [&form] { form.perform([] {}); };
        return withCommands(made, commands, form);
    };
    return {label, make, true};
}

}  // namespace ovx::form
