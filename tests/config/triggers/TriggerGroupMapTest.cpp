#include "config/triggers/TriggerGroupMap.h"

#include <gtest/gtest.h>

static TriggerInfo Trigger(bool enabled, std::vector<TriggerActionInfo> actions) {
  TriggerInfo trigger;
  trigger.enabled = enabled;
  trigger.actions = std::move(actions);
  return trigger;
}

static const TriggerActionInfo kNotify{ActionInfoCommand{L"notify $User"}};
static const TriggerActionInfo kScan{ActionInfoCommand{L"scan"}};

TEST(TriggerEvents, HaveTheirNumbersAndNames) {
  EXPECT_STREQ(TriggerEventName(TriggerEvent(4)), L"No Virtual Roots");
  EXPECT_STREQ(TriggerEventName(TriggerEvent(14)), L"File Add");
  EXPECT_EQ(TriggerEventName(TriggerEvent(15)), nullptr);
  EXPECT_EQ(TriggerEventName(TriggerEvent(-1)), nullptr);
  EXPECT_FALSE(IsFolderEvent(TriggerEvent(10)));
  EXPECT_TRUE(IsFolderEvent(TriggerEvent(11)));
  EXPECT_TRUE(IsFolderEvent(TriggerEvent(13)));
  EXPECT_FALSE(IsFolderEvent(TriggerEvent(14)));
}

TEST(TriggerGroupMap, KeepsOneCommandForAnEvent) {
  TriggerGroupMap map;
  EXPECT_TRUE(map.SetCommand(TriggerEvent::Login, L"first"));
  EXPECT_TRUE(map.SetCommand(TriggerEvent::Login, L"notify $User"));
  EXPECT_EQ(map.GetEnabled(TriggerEvent::Login), TriggerGroup{Trigger(true, {kNotify})});
  EXPECT_EQ(map.GetEnabled(TriggerEvent::Login)[0].actions[0].GetDisplayText(), L"notify $User");
  EXPECT_TRUE(map.GetEnabled(TriggerEvent::Logout).empty());

  EXPECT_FALSE(map.SetCommand(TriggerEvent::Login, L""));
  EXPECT_EQ(map, TriggerGroupMap());
}

TEST(TriggerGroupMap, SelectsEnabledTriggersInOrder) {
  TriggerGroupMap map;
  map[TriggerEvent::Upload] = {Trigger(true, {kScan}), Trigger(false, {kNotify}),
                               Trigger(true, {kNotify})};
  const TriggerGroup running = map.GetEnabled(TriggerEvent::Upload);
  map[TriggerEvent::Upload].clear();
  EXPECT_EQ(running, (TriggerGroup{Trigger(true, {kScan}), Trigger(true, {kNotify})}));
}

TEST(TriggerGroupMap, DiffersWhereSomethingElseWouldRun) {
  TriggerActionInfo waiting = kScan;
  waiting.wait = true;
  const TriggerGroup group{Trigger(true, {kNotify, kScan}), Trigger(true, {kScan})};
  const TriggerGroup others[] = {
      {},
      {Trigger(true, {kNotify, kScan})},
      {Trigger(true, {kScan}), Trigger(true, {kNotify, kScan})},
      {Trigger(true, {kScan, kNotify}), Trigger(true, {kScan})},
      {Trigger(true, {kNotify, kScan}), Trigger(false, {kScan})},
      {Trigger(true, {kNotify, kScan}), Trigger(true, {waiting})},
      {Trigger(true, {kNotify, kScan}), Trigger(true, {{ActionInfoEmail()}})},
  };
  TriggerGroupMap map;
  map[TriggerEvent::Download] = group;
  TriggerGroupMap copy = map;
  EXPECT_EQ(copy, map);
  for (const TriggerGroup& other : others) {
    copy[TriggerEvent::Download] = other;
    EXPECT_FALSE(copy == map) << &other - others;
  }
}

TEST(TriggerGroupMap, ConditionsCountAsChangesButSelectNothing) {
  TriggerGroupMap plain;
  plain.SetCommand(TriggerEvent::Upload, L"scan");
  TriggerGroupMap conditional = plain;
  conditional[TriggerEvent::Upload][0].conditions = {{L"never"}};
  EXPECT_NE(conditional, plain);
  EXPECT_EQ(conditional.GetEnabled(TriggerEvent::Upload), conditional[TriggerEvent::Upload]);
}
