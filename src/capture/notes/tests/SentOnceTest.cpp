// What the user sends when right after the organisation has stored it the connection breaks or a gateway gives up.
#include "DataCollectionApiClient.h"
#include "OrganisationTest.h"
#include "RealityCaptureApiClient.h"
#include "TagsApiClient.h"

namespace plom {
namespace {

using SentOnceTest = OrganisationTest;

TEST_F(SentOnceTest, IsStoredOnceAndItsSenderLearnsThatItMayBe) {
  const std::string url = Server.Url();
  const CompaniesApiClient companies(url, SessionProperties());
  const DataCollectionApiClient collection(url, SessionProperties());
  const TemplatePtr form = Run(collection.GetTemplates("acme", "north")).Result().front();
  const FeatureLayerAddress layer{"acme", "north", form->DataSourceSlug, form->FeatureLayerConfigurationId};
  const auto point = std::make_shared<PointDto>(NewPosition{Site.Latitude, Site.Longitude, {}});
  const struct {
    const char* Path;
    std::function<Routine()> Begin;
  } cases[] = {{"/api/reports", [&] { return companies.CreateNote("acme", "north", {.TextMessage = "Leak"}); }},
               {"/teams/north/tags",
                [&] {
                  return TagsApiClient(url, SessionProperties())
                      .CreateTag("acme", "north", {.Location = Site, .Comment = "Leak"});
                }},
               {"/placemarks?", [&] { return collection.CreatePlacemark(layer, form->Template->Id, {}, point); }},
               {"/reality-captures/video", [&] {
                  return RealityCaptureApiClient(url, SessionProperties())
                      .CreateRealityCapture("acme", "north", {"film", {}, GnssMode::Internal, 1080, 1920});
                }}};
  for (const auto& [path, begin] : cases)
    for (const int gatewaysStatus : {0, 502, 504}) {
      SCOPED_TRACE(Format("{0} {1}", path, gatewaysStatus));
      Run(companies.GetCompanies());  // leaves a connection that could be used again
      const int before = Requested(path);
      Server.Fail({.Path = path, .Status = gatewaysStatus, .IsResponseLost = true, .Times = 1});
      EXPECT_TRUE(MayBeStored(Run(begin()).Exception()));
      EXPECT_EQ(Requested(path), before + 1);
    }
}

}  // namespace
}  // namespace plom
