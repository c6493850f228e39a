#include "workbench/project/group_dialogs.h"

#include "engine/project/groups/texts.h"
#include "engine/project/model/project.h"
#include "workbench/project/texts.h"

namespace {

constexpr int WidthStep = 120;
constexpr int MaxAddedWidth = 230;
constexpr int SliderPage = 50;
constexpr int LargestWidth = 3 * WidthStep;
constexpr int TreeHeight = 420;

} // namespace

GMDialog::GMDialog(CProject& project, GroupTreeKind use, QWidget* parent)
    : XDialog("Group management", parent, DialogButtons::OkCancelHelp), m_settings(project.settings.groupManager),
      m_savedLabels(m_settings.labels), m_tree(new GroupManager(project, use))
{
    SetHelpContext(text::TopicGroupManager.id);
    if (!project.settings.groups)
        project.settings.groups = ChannelGroup{LoadResourceText(text::AllChannels), QUuid::createUuid(), {}, {}};
    // What the tree leaves out, OK would take out of its groups.
    m_tree->listAllChannels = use == GroupTreeKind::Editing;
    m_tree->Fill();
    m_tree->setMinimumHeight(TreeHeight);

    Form row = Body().Row();
    Form treeRoom = row.Row();
    treeRoom.Widget().setMinimumWidth(LargestWidth);
    treeRoom.Add(IdTree, m_tree);
    treeRoom.Stretch();
    Form options = row.Column();
    AddLabelOptions(options.Group("Display"));
    if (use == GroupTreeKind::Editing)
        AddWidthOptions(options);
    options.Stretch();
    m_tree->setFixedWidth(m_slider ? ChosenWidth() : LargestWidth);
}

void GMDialog::AddLabelOptions(Form form)
{
    const auto add = [&](int id, const char* caption, GroupLabel label) {
        const auto box = form.Check(id, caption, FlagBit(m_settings.labels, label));
        box.OnChange([this, box, label] {
            m_settings.labels.Assign(label, box->isChecked());
            m_tree->RefreshChannelLabels();
        });
    };
    add(IdDevice, "Device", GroupLabel::Device);
    add(IdChannel, "Channel", GroupLabel::Input);
    add(IdTag, "Tag", GroupLabel::Tag);
    add(IdComment, "Comment", GroupLabel::Comment);
}

void GMDialog::AddWidthOptions(Form form)
{
    const auto widthClass = form.Choice(IdWidth, "Width:", m_settings.width, {"Small", "Normal", "Large", "Variable"});
    const auto slider = form.Slider(IdSlider, {}, {}, 0, MaxAddedWidth);
    m_slider = slider;
    m_slider->setPageStep(SliderPage);
    m_slider->setValue(m_settings.variableWidth - WidthStep);
    const auto showWidth = [this] {
        changed = true;
        m_tree->setFixedWidth(ChosenWidth());
    };
    slider.VisibleIf([this] { return m_settings.width == GroupManagerWidth::Variable; }).OnChange(showWidth);
    widthClass.OnChange([this, widthClass, showWidth] {
        m_settings.width = static_cast<GroupManagerWidth>(widthClass->currentIndex());
        m_slider->setValue(0);
        showWidth();
        UpdateRules();
    });
}

int GMDialog::ChosenWidth() const
{
    const bool variable = m_settings.width == GroupManagerWidth::Variable;
    return WidthStep + (variable ? m_slider->value() : static_cast<int>(m_settings.width) * WidthStep);
}

void GMDialog::OnOK()
{
    if (m_slider) {
        m_tree->SaveToProject();
        m_settings.variableWidth = ChosenWidth();
    }
    changed = changed || m_tree->modified;
    EndDialog(IdOk);
}

void GMDialog::OnCancel()
{
    m_settings.labels = m_savedLabels;
    XDialog::OnCancel();
}
