#pragma once

#include "drivers/cards/card_family.h"
#include "drivers/kit/ui/device_dialog.h"

/// The frame of the settings dialogs of instruments with plug-in cards. A driver derives from it, edits a copy of its
/// settings and calls the Add functions that fit. GUI thread.
class CardDeviceDialog : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdComment = 2720,
        IdAutoDetect = 2749,
        IdLoadSetup = 3355,
        IdSaveSetup = 3356,
        IdTemperatureUnit = 4174,
        IdHelp = 57670,
    };
    /// Of the card list and of the button "Channel configuration"; slots count from 0.
    static int IdOfSlot(int slot);
    static int IdOfChannelButton(int slot);

protected:
    explicit CardDeviceDialog(int deviceIndex);

    // What the driver tells. `Cards` has one element for each slot of its settings.
    virtual const CardFamily& Family() const = 0;
    virtual std::span<Card> Cards() = 0;
    virtual int SlotCount() const { return SlotLimit; }
    /// False for a slot whose card cannot be set up.
    virtual bool HasChannelSetup(int /*slot*/) const { return true; }
    /// Runs the channel dialog for the card and takes over the result.
    virtual void EditChannels(Card& card);
    /// The settings lines of the copy, and the device's own ones.
    virtual QByteArray EditedData() = 0;
    virtual QByteArray StoredData() = 0;
    virtual void LoadData(QByteArrayView data) = 0;
    /// Puts the copy in the place of the device's settings, and sets its channel count.
    virtual void TakeOver() = 0;

    struct Detected {
        DeviceType type = NoDeviceType;
        std::vector<std::optional<int>> cards; ///< Nothing for a slot that did not answer.
    };
    /// Asks the instrument, which has answered the test. Nothing, after a message if one is due, when it is another.
    virtual std::optional<Detected> Detect() = 0;

    void AddSlots(Form form);
    void AddTemperatureUnit(Form form, int& unit);
    void AddSetupButtons(Form form);
    void AddDetectButton();
    void AddHelpButton();
    /// All of these.
    void AddAllFields(int& temperatureUnit, const InterfaceOptions& interfaces);

    bool CheckInterface() override;
    void StoreSettings() override;
    void OnCancel() override;

private:
    static constexpr int SlotLimit = 8;

    void ChangeCard(int slot, int type);
    void OpenChannels(Card& card);
    void AutoDetect();
    void LoadSetup();
    void SaveSetup();

    const DeviceType m_oldType;
};

/// Edits a copy of the settings that the driver keeps for the device.
template <class Driver>
class CardSettingsDialog : public CardDeviceDialog {
protected:
    explicit CardSettingsDialog(int deviceIndex) : CardDeviceDialog(deviceIndex), settings(Driver::SettingsOf(device))
    {
    }

    std::span<Card> Cards() override { return settings.cards; }
    QByteArray EditedData() override { return FormatLocalLines(settings); }
    QByteArray StoredData() override { return FormatLocalLines(Driver::SettingsOf(device)); }
    void LoadData(QByteArrayView data) override
    {
        LocalLinesReader reader(data);
        settings.Read(reader);
    }
    void TakeOver() override
    {
        Driver::SettingsOf(device) = settings;
        device.channels = static_cast<int>(settings.ChannelNames().size());
    }

    std::remove_cvref_t<decltype(Driver::SettingsOf(std::declval<DeviceInterfaceData&>()))> settings;
};
