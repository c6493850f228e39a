#include "drivers/mqtt/mqtt_message.h"
#include "drivers/mqtt/sensor_record.h"

#include <gmock/gmock.h>

#include <random>

namespace {

std::string Told(const std::optional<DeviceScanValue>& found)
{
    if (!found || found->status == ValueStatus::NoData)
        return "none";
    return found->status == ValueStatus::Valid ? QString::number(found->value, 'g', 7).toStdString() : "error";
}

TEST(MQTTMessage, TopicsMatchByWildcardAndLevel)
{
    const struct {
        const char* pattern;
        const char* topic;
        bool matches;
    } cases[] = {
        {"a/b", "A/b", true},        {"a/b", "a/bc", false},        {"s/#", "s/room/t", true},
        {"s/#", "t/room", false},    {"s/r?om*", "s/room/1", true}, {"#", "", false},
        {"s/+/t", "S/room/t", true}, {"s/+/t", "s//t", true},       {"s/+/t", "s/a/b/t", false},
        {"s/+/t", "s/t", false},     {"s/+", "s/a", true},          {"s/+", "s/a/b", false},
        {"s/+", "s", false},         {"+/+/#", "a/b/c/d", true},    {"/+", "/a", true},
        {"s/a+b", "s/a+b", true},    {"s/a+b", "s/axb", false},
    };
    for (const auto& [pattern, topic, matches] : cases)
        EXPECT_EQ(TopicPattern(pattern).Matches(QString(topic)), matches) << pattern << " on " << topic;
}

TEST(MQTTMessage, AValueIsValidOnlyWhenItsWholeTextIsANumber)
{
    const struct {
        const char* item;
        QByteArray payload;
        const char* expected;
    } cases[] = {
        {"t", R"({"t": 21.5})", "21.5"},
        {"t", "{\"t\":\r\n\t-4e2\t\n}", "-400"},
        {"t", R"({"t":1,5})", "1"},
        {"t", QByteArray("\"t\":7\0\0", 7), "7"},
        {"t", R"({"t":true})", "1"},
        {"t", R"(["t":FALSE])", "0"},
        {"t", R"({"t":-INF})", "error"},
        {"t", R"({"t":Infinity})", "error"},
        {"t", R"({"t":1e39})", "error"},
        {"t", R"({"t":1.00000000000000000000000000000000e3})", "1000"},
        {"t", R"({"t":null})", "error"},
        {"t", R"({"t":NaN})", "error"},
        {"t", R"({"t":12abc})", "error"},
        {"t", R"({"t": })", "error"},
        {"t", R"({"t":)", "error"},
        {"t", "\"t\":" + QByteArray(100000, '1'), "error"},
        {"t", R"({"t":"21.5"})", "none"},
        {"t", R"({"t")", "none"},
        {"t", R"({"tt":1})", "none"},
        {"", R"({"":1})", "none"},
        {"t", R"({"x":"t","t":5})", "5"},
        {"t", R"({"x":"t","id":7,"t" : 5})", "5"},
        {"t/v", R"([{"n":"s","v":1},{"n":"t","v":2}])", "2"},
        {"t", R"({"t":21)", "error"},
        {"a/b", R"({"b":1,"a":{"b":3}})", "3"},
        {"a/a", R"({"a":{"a":4}})", "4"},
        {"a//b", R"({"a":{"b":1},"a/b":2})", "2"},
        {"oven/t", R"({"oven":{"h":1},"room":{"t":20}})", "none"},
        {"oven/t", R"({"oven":{},"t":20})", "none"},
        {"oven/t", R"({"oven":null,"room":{"t":20}})", "none"},
        {"oven/t", R"([{"n":"oven","h":1},{"n":"room","t":20}])", "none"},
        {"oven/t", R"({"oven":{"n":"}\"}","x":[1,{}],"t":5},"t":20})", "5"},
        {"oven/t", R"([{"oven":{"h":1}},{"oven":{"t":5}}])", "5"},
        {"oven/t", R"({"all":["oven","room"],"room":{"t":20},"oven" : {"t":5}})", "5"},
        {"oven/t", R"({"oven":"A1","t":5})", "5"},
        {"oven/t", R"({"oven":"off","room":{"t":20}})", "none"},
        {"oven/t", R"({"oven":7,"room":{"t":20},"t":5})", "5"},
        {"oven/t", R"({"id":"oven","values":{"t":5}})", "5"},
        {"oven/t", R"([{"t":5,"n":"oven"},{"t":20,"n":"room"}])", "5"},
        {"oven/t", R"({"ids":{"id":"oven"},"data":{"t":5}})", "5"},
        {"oven/t", R"({"a":{"id":"oven"},"b":{"id":"room","t":20}})", "none"},
        {"oven/t", R"({"a":{"id":"oven","h":1},"room":{"t":20}})", "none"},
        {"oven/t", R"({"oven":{"id":"oven"},"room":{"t":20}})", "none"},
        {"oven/fan/t", R"({"oven":{"t":1,"fan":{"t":2}},"fan":{"t":3}})", "2"},
        {"K\u00fchler", "{\"K\u00fchler\":6}", "6"},
        {"K\u00fchler/a//b", R"({"K\u00fchler":{"a\/b":6}})", "6"},
        {R"(K\u00fchler)", R"({"x":"\\","K\u00FChler":6})", "6"},
        {"\U0001F525", R"({"\ud83d\udd25":6})", "6"},
        {"d~sushi:Temperature1", R"({"d":"20000041A80000"})", "21"},
        {"d~sushi:Pressure", R"({"d":"20000041A80000"})", "none"},
        {"d~sushi:Temperature1", R"({"d":"200000)", "error"},
        {"~sushi:x", R"({"~sushi:x":8})", "8"},
    };
    for (const auto& [item, payload, expected] : cases)
        EXPECT_EQ(Told(PayloadItem(item).FindValue(payload)), expected) << item << " in " << payload.left(60).data();
}

TEST(MQTTMessage, SensorRecordsAreCheckedAndDecoded)
{
    const struct {
        const char* record;
        const char* quantity;
        const char* expected;
    } cases[] = {
        {"100000BC0000017C00", "ZAcceleration", "-1"},
        {"100000BC0000017C00", "ZVelocity", "5.960464e-08"},
        {"100000BC0000017C00", "ZTemperature", "65536"},
        {"100000BC0000017C00", "zacceleration", "none"},
        {"13000000003e00", "YVelocity", "1.5"},
        {"3000007F800000", "Pressure", "3.402823e+38"},
        {"40008000C8B5FF8A", "Uptime", "32768"},
        {"40008000C8B5FF8A", "BatteryLeft", "100"},
        {"40008000C8B5FF8A", "rssi", "-75"},
        {"40008000C8B5FF8A", "snr", "2.5"},
        {"418000010000000000", "Status", "1"},
        {"417F00000000000000", "Status", "0"},
        {"43C120000042480000", "Longitude", "-10"},
        {"43C120000042480000", "Latitude", "50"},
        {"440000000000000000", "Status", "none"},
        {"1000003C00000000", "ZAcceleration", "error"},
        {"50000000000000", "Pressure", "error"},
        {"300000zzzzzzzz", "Pressure", "error"},
        {"3000004100000", "Pressure", "error"},
        {"", "Pressure", "error"},
    };
    for (const auto& [record, quantity, expected] : cases)
        EXPECT_EQ(Told(DecodeSensorValue(record, quantity)), expected) << quantity << " of " << record;
}

TEST(MQTTMessage, CutAndDamagedPayloadsAreSearchedWithinTheirBounds)
{
    const QByteArray whole = R"({"a":{"t": 21.5,"d":"43C120000042480000"}})";
    const PayloadItem items[] = {PayloadItem("a/t"), PayloadItem("a/d~sushi:Latitude")};
    std::mt19937 random(1);
    for (int round = 0; round < 5000; ++round) {
        // Of the exact size and without a closing zero, so that the sanitizer sees a step beyond.
        std::vector<char> payload(whole.begin(), whole.begin() + 1 + random() % whole.size());
        payload[random() % payload.size()] = static_cast<char>(random());
        for (const PayloadItem& item : items)
            EXPECT_TRUE(std::isfinite(item.FindValue(payload).value_or(DeviceScanValue()).value));
    }
}

} // namespace
