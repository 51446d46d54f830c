// A form's submissions are sent one after the other, and the user gets a message about each outcome.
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
    ShownToasts = &Host->Object().Add<Toasts>();
  }
  void Submit(const std::string& content, bool waitsForAnswer = false) {
    IsOpen = false;
    Form.Send({.Begin =
                   [this, content] {
                     Sent.push_back(content);
                     return Form.ReportOutcomeOf(Wait(&NextResponse), "stored", "refused");
                   },
               .OnStored = [this] { ++StoredCount; },
               .ReopenForm = [this] { IsOpen = true; },
               .OnStale = [this] { ++StaleCount; },
               .WaitsForResponse = waitsForAnswer});
  }
  enum class Response { Pending, Stored, Refused, Unknown, Deleted };
  static Routine Wait(Response* response) {
    const Until hasResponse{[response] { return *response != Response::Pending; }};
    co_yield hasResponse;
    const Response received = std::exchange(*response, Response::Pending);
    if (received == Response::Deleted) throw RecordDeleted();
    if (received != Response::Stored)
      throw RequestFailure(ErrorReason(std::string("No.")), nullptr, received == Response::Unknown);
  }
  void Respond(Response response) {
    NextResponse = response;
    Rig.RunFrames(4);
  }
  std::vector<std::string> TakeToasts() { return std::exchange(ShownToasts->Texts, {}); }

  Sending Form{*Host};
  Response NextResponse = Response::Pending;
  std::vector<std::string> Sent;
  int StoredCount = 0, StaleCount = 0;
  bool IsOpen = true;
  Ref<LoaderController> Loader;
  Ref<Toasts> ShownToasts;
};

constexpr const char* MAY_BE_STORED = "SystemMessages/may_have_been_stored";

TEST_F(SendingTest, AcceptsResponseAfterTimeout) {
  Submit("A");
  Rig.Wait(30, 1);
  Rig.TheEngine().NotifyPause(true);  // time in the background does not count for the timeout
  Rig.Wait(30, 1);
  Rig.TheEngine().NotifyPause(false);
  Rig.Wait(14, 1);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_FALSE(IsOpen);
  Rig.RunFrames(2, 1);
  EXPECT_FALSE(Loader->IsShown());
  EXPECT_TRUE(IsOpen && Form.IsInProgress());
  EXPECT_THAT(TakeToasts(), ElementsAre(MAY_BE_STORED));
  EXPECT_EQ(StaleCount, 1);
  Respond(Response::Stored);
  EXPECT_EQ(StoredCount, 1);
  EXPECT_THAT(TakeToasts(), ElementsAre("stored"));
  Rig.Wait(60, 1);
  EXPECT_THAT(TakeToasts(), IsEmpty());
  EXPECT_THAT(Sent, ElementsAre("A"));
}

TEST_F(SendingTest, SendsNewestPendingSubmissionAfterResponse) {
  const struct {
    Response First;
    std::vector<std::string> Sent, ShownToasts;
  } cases[] = {{Response::Stored, {"A", "C"}, {"stored", "stored"}},
               {Response::Refused, {"A", "C"}, {"stored"}},
               {Response::Unknown, {"A"}, {MAY_BE_STORED}}};
  for (const auto& test : cases) {
    Sent.clear();
    StoredCount = 0;
    for (const char* content : {"A", "B", "C"}) Submit(content);
    Respond(test.First);
    EXPECT_EQ(IsOpen, test.First == Response::Unknown);
    EXPECT_EQ(Loader->IsShown(), !IsOpen);
    if (!IsOpen) Respond(Response::Stored);
    EXPECT_EQ(StoredCount, IsOpen ? 0 : 1);
    EXPECT_EQ(Sent, test.Sent);
    EXPECT_EQ(TakeToasts(), test.ShownToasts);
    EXPECT_FALSE(Loader->IsShown() || Form.IsInProgress());
  }
  Submit("A");
  Submit("B");
  Form.CancelPending();
  Respond(Response::Refused);
  EXPECT_TRUE(IsOpen);
  EXPECT_THAT(TakeToasts(), ElementsAre("refused"));
}

TEST_F(SendingTest, ReportsStaleRecordAfterEachFailure) {
  const std::pair<Response, const char*> cases[] = {{Response::Refused, "refused"},
                                                    {Response::Unknown, MAY_BE_STORED},
                                                    {Response::Deleted, "SystemMessages/gone_from_record"}};
  for (const auto& [response, toast] : cases) {
    StaleCount = 0;
    Submit("A");
    Respond(response);
    EXPECT_TRUE(IsOpen);
    EXPECT_EQ(StaleCount, 1) << toast;
    EXPECT_THAT(TakeToasts(), ElementsAre(toast));
  }
}

TEST_F(SendingTest, WaitsForResponseWithoutTimeoutIfRequested) {
  Submit("A", true);
  Rig.Wait(300, 1);
  EXPECT_TRUE(Loader->IsShown());
  EXPECT_FALSE(IsOpen);
  Respond(Response::Refused);
  EXPECT_TRUE(IsOpen && !Loader->IsShown());
  EXPECT_THAT(TakeToasts(), ElementsAre("refused"));
}

}  // namespace
}  // namespace plom
