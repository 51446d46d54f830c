// Companies, searches for placemarks, single placemarks and notes.
#pragma once

#include "Company.h"
#include "PlacemarkSearch.h"
#include "RestClient.h"
#include "Tags.h"
#include "Templates.h"

namespace plom {

class CompaniesApiClient {
 public:
  CompaniesApiClient(std::string apiDomain, SessionPtr executionContext);

  RoutineOf<std::vector<CompanyPtr>> GetCompanies() const;
  RoutineOf<CompanyPtr> GetCompany(const std::string& slug, const std::string& team) const;  // with its layers

  // The answer is read on a pool thread: it may hold thousands of placemarks.
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInRadiusDelayed(const std::string& companySlug,
                                                                    const std::string& teamSlug,
                                                                    const PlacemarkSearchInRadiusRequest& search) const;
  // The same, with the answer read at once, and the layers by their texts; one that is no id is an
  // std::invalid_argument.
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInRadius(const std::string& companySlug,
                                                             const std::string& teamSlug,
                                                             PlacemarkSearchInRadiusRequest search,
                                                             const std::vector<std::string>& layers) const;
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInBBoxDelayed(
      const std::string& companySlug, const std::string& teamSlug,
      PlacemarkSearchInBboxRequest search) const;  // without DisplayAtCalibration
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInBBox(const std::string& companySlug, const std::string& teamSlug,
                                                           const PlacemarkSearchInBboxRequest& search) const;

  RoutineOf<PlacemarkFullPtr> GetPlacemark(const std::string& companySlug, const std::string& teamSlug,
                                           const std::string& dataSourceSlug, const std::string& placemarkId) const;

  struct Note {
    double Latitude = 0;
    double Longitude = 0;
    double Azimuth = 0;  // degrees
    std::string DeviceId;
    std::string ScreenshotUrl;  // addresses of uploaded files; empty for none
    std::string VoiceRecordingUrl;
    std::string TextMessage;
    std::string VideoRecord;
    PlacemarkPtr LinkedObject;  // or none
  };
  Routine CreateNote(const std::string& companySlug, const std::string& teamSlug, const Note& note) const;

  // Metres that a receiver of that model reaches. An empty name is an std::invalid_argument.
  RoutineOf<double> GetGnssDeviceAccuracy(const std::string& name) const;

  Routine CreatePlacemark(const std::string& companySlug, const struct CreatePlacemarkViewModel& model) const;
  Routine CreateInspectionResult(const InspectionResultViewModel& viewModel, const std::string& companySlug) const;
  RoutineOf<std::vector<AttachmentsAssociatedWithPlacemarkViewModel>> GetAttachmentsAssociatedWithPlacemark(
      const std::string& companySlug, const std::string& teamSlug, const std::string& dataSourceSlug,
      const Guid& featureLayerConfigurationId, const std::string& placemarkId) const;
  RoutineOf<AttachmentFileStream> GetAttachmentsFile(const std::string& companySlug, const std::string& teamSlug,
                                                     const std::string& dataSourceSlug,
                                                     const Guid& featureLayerConfigurationId,
                                                     const std::string& placemarkId,
                                                     const std::string& attachmentId) const;
  RoutineOf<PlacemarksTextSearchResult> SearchPlacemarkByText(const std::string& searchText,
                                                              const std::string& companySlug,
                                                              const std::string& teamSlug) const;

 private:
  LogPtr _log;
  RestClient _client;
};

}  // namespace plom
