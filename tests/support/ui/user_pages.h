#pragma once

#include "engine/settings/users/user_file_format.h"
#include "features/settings_sheet/ui/config_sheet.h"
#include "features/user_admin/ui/users/login_settings_dialogs.h"
#include "features/user_admin/ui/users/user_page.h"
#include "support/audit_lines.h"
#include "support/test_users.h"
#include "support/ui/dialog_driver.h"

#include "common/files/crc_trailer.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QMenu>
#include <QTest>

#include <gmock/gmock.h>

/// The user file as it stands on the disk.
inline UserFileContent StoredUsers()
{
    QByteArray bytes = ReadTestFile(UserFilePath());
    StripCrcTrailerFromBuffer(bytes);
    UserFileContent content;
    EXPECT_TRUE(ParseUserFile(bytes, content));
    return content;
}

/// Changes the file behind the program's back.
inline void EditAsAnotherInstance(const std::function<void(UserFileContent&)>& change)
{
    UserFileContent content = StoredUsers();
    change(content);
    const QByteArray text = FormatUserFile(content);
    WriteTestFile(UserFilePath(), text + MakeCrcTrailer(text));
}

inline QStringList SettingsAudit()
{
    return AuditLines(AuditAction::SettingsModified);
}

inline bool GoToPage(QWidget& window, const QString& title)
{
    auto& sheet = dynamic_cast<ConfigSheet&>(window);
    return sheet.SetActivePage(sheet.FindPage(title));
}

inline QWidget& ActivePage(QWidget& window)
{
    auto& sheet = dynamic_cast<ConfigSheet&>(window);
    return sheet.GetPage(sheet.GetActiveIndex());
}

inline UserTree& UserTreeOf(QWidget& sheet)
{
    return Control<UserTree>(ActivePage(sheet), ConfigUserPage::IdUserTree);
}

inline UserFunctionTree& RightsTreeOf(QWidget& sheet)
{
    return Control<UserFunctionTree>(ActivePage(sheet), ConfigUserPage::IdRightsTree);
}

/// A point on the item's text.
inline QPoint PointOf(UserTree& tree, const QString& name)
{
    QTreeWidgetItem* item = tree.findItems(name, Qt::MatchExactly | Qt::MatchRecursive).value(0);
    if (!item)
        throw std::runtime_error("no item " + name.toStdString());
    tree.scrollToItem(item);
    return tree.visualItemRect(item).center();
}

inline void SelectItem(QWidget& sheet, const QString& name)
{
    UserTree& tree = UserTreeOf(sheet);
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, PointOf(tree, name));
}

/// Opens the item's context menu, runs `command` unless that is empty, and gives all that the menu offered.
inline QStringList UseMenu(QWidget& sheet, const QString& name, const QString& command = {})
{
    UserTree& tree = UserTreeOf(sheet);
    QContextMenuEvent event(QContextMenuEvent::Mouse, PointOf(tree, name), {});
    QApplication::sendEvent(tree.viewport(), &event);
    QStringList offered;
    const QPointer<QMenu> menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    if (!menu)
        return offered;
    const QList<QAction*> actions = menu->actions().mid(1);
    for (const QAction* action : actions)
        offered += action->text();
    if (command.isEmpty())
        menu->close();
    else
        QTest::mouseClick(menu, Qt::LeftButton, {},
                          menu->actionGeometry(actions.at(offered.indexOf(command))).center());
    return offered;
}

inline void TickRight(QWidget& sheet, Right right)
{
    UserFunctionTree& tree = RightsTreeOf(sheet);
    tree.scrollToItem(tree.ItemOf(right));
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.CheckBoxRect(tree.ItemOf(right)).center());
}

inline DialogDriver::Step PressButton(const QString& caption)
{
    return [=](QWidget& dialog) {
        for (QAbstractButton* button : dialog.findChildren<QAbstractButton*>()) {
            if (button->text() == caption)
                return button->click();
        }
        throw std::runtime_error("no button " + caption.toStdString());
    };
}

inline DialogDriver::Step EnterText(const QString& text)
{
    return [=](QWidget& dialog) {
        dialog.findChild<QLineEdit*>()->setText(text);
        Click(dialog, IdOk);
    };
}

inline void TypeUserPassword(QWidget& dialog, const QString& password, const QString& again)
{
    Type(dialog, DialogUserLoginSettings::IdPassword, password);
    Type(dialog, DialogUserLoginSettings::IdVerifyPassword, again);
}

/// The administrator at the desktop. Users: Anna in Lab, Ben in Lab2, and the directory group Operators.
class UserPages : public testing::Test {
protected:
    UserPages()
    {
        WriteTestUsers({MakeTestUser("Anna", "u7", "Secret1", {Right::LogEvent, Right::RemoveBatch}),
                        MakeTestUser("Ben", "u8", "Secret2")},
                       [](UserAdministration& all) {
                           all.userGroupRoot->members.clear();
                           all.userGroupRoot->subGroups = {
                               {"Lab", {}, {}, {"Anna"}}, {"Lab2", {}, {}, {"Ben"}}, {"Operators", {}, {}, {}}};
                           all.ldapGroups.emplace_back().name = "Operators";
                       });
        SetLoginSession({.loggedIn = true, .administratorSlot = 0});
        TheAuditTrail().SetActive(true);
    }

    /// Opens the sheet at a page and runs `work`, which has to close it.
    ConfigSheetOutcome RunSheet(const QString& page, const std::function<void(QWidget&)>& work)
    {
        ConfigSheet sheet;
        user.OnDialog([&](QWidget& window) {
            if (page == "Users" && !answerForUsers.isEmpty())
                user.OnDialog(PressButton(answerForUsers));
            ASSERT_TRUE(GoToPage(window, page));
            work(window);
        });
        sheet.DoModal();
        return sheet.outcome;
    }

    QString answerForUsers = "Change settings";
    DialogDriver user;
};
