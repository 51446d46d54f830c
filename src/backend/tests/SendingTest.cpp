// What a form wants goes out one after the other, and its user is told how each has ended.
#include "Sending.h"

#include <gmock/gmock.h>

#include "BackendRig.h"
#include "INotificationManager.h"
#include "LoaderController.h"
#include "Refusal.h"

namespace plom {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Toasts : Component, INotificationManager {
  void ShowNotification(NotificationType, const std::string& text) override { Texts.push_back(text); }
  Guid ShowNotificationPermanent(NotificationType, const std::string&) override { return {}; }
  Guid ShowCustomNotificationPermanent(const Ref<SceneObject>&, const std::string&) override { return {}; }
  void HideNotification(const Guid&) override {}
  std::vector<std::string> Texts;
};

class SendingTest : public BackendTest {
 protected:
  SendingTest() {
    Loader = &SceneObject::Create("Loader")->Add<LoaderController>();
    Told = &Host->Object().Add<Toasts>();
  }
  void Want(const std::string& content, bool waitsForAnswer = false) {
    IsOpen = false;
    Form.Send({.Begin =
                   [this, content] {
                     Sent.push_back(content);
                     return Form.ReportOutcomeOf(Wait(&Answer), "stored", "refused");
                   },
               .OnStored = [this] { ++Stored; },
               .ReopenForm = [this] { IsOpen = true; },
               .OnStale = [this] { ++Doubts; },
               .WaitsForAnswer = waitsForAnswer});
  }
  enum class Answers { None, Stored, Refused, Nothing, Gone };
  static Routine Wait(Answers* answer) {
    const Until hasCome{[answer] { return *answer != Answers::None; }};
    co_yield hasCome;
    const Answers came = std::exchange(*answer, Answers::None);
    if (came == Answers::Gone) throw RecordDeleted();
    if (came != Answers::Stored)
      throw RequestFailure(ErrorReason(std::string("No.")), nullptr, came == Answers::Nothing);
  }
  void Get(Answers answer) {
    Answer = answer;
    Rig.RunFrames(4);
  }
  std::vector<std::string> TakeTold() { return std::exchange(Told->Texts, {}); }

  Sending Form{*Host};
  Answers Answer = Answers::None;
  std::vector<std::string> Sent;
  int Stored = 0, Doubts = 0;
  bool IsOpen = true;
  Ref<LoaderController> Loader;
  Ref<Toasts> Told;
};

constexpr const char* PERHAPS = "SystemMessages/may_have_been_stored";

TEST_F(SendingTest, TheFormComesBackAfterSilenceAndTheLateAnswerCounts) {
  Want("A");
  Rig.Wait(30, 1);
  Rig.TheEngine().NotifyPause(true);  // while he is on the phone, nobody waits
  Rig.Wait(30, 1);
  Rig.TheEngine().NotifyPause(false);
  Rig.Wait(14, 1);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_FALSE(IsOpen);
  Rig.RunFrames(2, 1);
  EXPECT_FALSE(Loader->IsShown());
  EXPECT_TRUE(IsOpen && Form.IsInProgress());
  EXPECT_THAT(TakeTold(), ElementsAre(PERHAPS));
  EXPECT_EQ(Doubts, 1) << "he is asked to look";
  Get(Answers::Stored);
  EXPECT_EQ(Stored, 1);
  EXPECT_THAT(TakeTold(), ElementsAre("stored"));
  Rig.Wait(60, 1);
  EXPECT_THAT(TakeTold(), IsEmpty());
  EXPECT_THAT(Sent, ElementsAre("A"));
}

TEST_F(SendingTest, OfWhatIsWantedMeanwhileTheNewestFollowsAnAnswerThatTells) {
  const struct {
    Answers First;
    std::vector<std::string> Sent, Told;
  } cases[] = {{Answers::Stored, {"A", "C"}, {"stored", "stored"}},
               {Answers::Refused, {"A", "C"}, {"stored"}},
               {Answers::Nothing, {"A"}, {PERHAPS}}};
  for (const auto& test : cases) {
    Sent.clear();
    Stored = 0;
    for (const char* content : {"A", "B", "C"}) Want(content);
    Get(test.First);
    EXPECT_EQ(IsOpen, test.First == Answers::Nothing);
    EXPECT_EQ(Loader->IsShown(), !IsOpen);
    if (!IsOpen) Get(Answers::Stored);
    EXPECT_EQ(Stored, IsOpen ? 0 : 1);
    EXPECT_EQ(Sent, test.Sent);
    EXPECT_EQ(TakeTold(), test.Told);
    EXPECT_FALSE(Loader->IsShown() || Form.IsInProgress());
  }
  Want("A");
  Want("B");
  Form.CancelPending();
  Get(Answers::Refused);
  EXPECT_TRUE(IsOpen);
  EXPECT_THAT(TakeTold(), ElementsAre("refused"));
}

TEST_F(SendingTest, WhateverFailsIsAskedForAgain) {
  const std::pair<Answers, const char*> cases[] = {
      {Answers::Refused, "refused"}, {Answers::Nothing, PERHAPS}, {Answers::Gone, "SystemMessages/gone_from_record"}};
  for (const auto& [answer, told] : cases) {
    Doubts = 0;
    Want("A");
    Get(answer);
    EXPECT_TRUE(IsOpen);
    EXPECT_EQ(Doubts, 1) << told;
    EXPECT_THAT(TakeTold(), ElementsAre(told));
  }
}

TEST_F(SendingTest, WhatStaysUnderTheSignWaitsForItsAnswer) {
  Want("A", true);
  Rig.Wait(300, 1);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_FALSE(IsOpen);
  Get(Answers::Refused);
  EXPECT_TRUE(IsOpen && !Loader->IsShown());
  EXPECT_THAT(TakeTold(), ElementsAre("refused"));
}

}  // namespace
}  // namespace plom
