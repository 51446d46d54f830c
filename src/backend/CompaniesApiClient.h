// Loads companies, searches for placemarks, loads single placemarks and creates notes.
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

  // Parses the response on a pool thread, as it may have thousands of placemarks.
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInRadiusDelayed(const std::string& companySlug,
                                                                    const std::string& teamSlug,
                                                                    const PlacemarkSearchInRadiusRequest& search) const;
  // Like GetPlacemarksInRadiusDelayed, but parses the response on the main thread. Searches only the layers with these
  // ids. Throws std::invalid_argument if an id is invalid.
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInRadius(const std::string& companySlug,
                                                             const std::string& teamSlug,
                                                             PlacemarkSearchInRadiusRequest search,
                                                             const std::vector<std::string>& layers) const;
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInBBoxDelayed(
      const std::string& companySlug, const std::string& teamSlug,
      PlacemarkSearchInBboxRequest search) const;  // ignores the filter search.DisplayAtCalibration
  RoutineOf<PlacemarksSearchResultPtr> GetPlacemarksInBBox(const std::string& companySlug, const std::string& teamSlug,
                                                           const PlacemarkSearchInBboxRequest& search) const;

  RoutineOf<PlacemarkFullPtr> GetPlacemark(const std::string& companySlug, const std::string& teamSlug,
                                           const std::string& dataSourceSlug, const std::string& placemarkId) const;

  struct Note {
    double Latitude = 0;
    double Longitude = 0;
    double Azimuth = 0;  // degrees
    std::string DeviceId;
    std::string ScreenshotUrl;  // this URL and the next one may be empty
    std::string VoiceRecordingUrl;
    std::string TextMessage;
    std::string VideoRecord;
    PlacemarkPtr LinkedObject;  // may be null
  };
  Routine CreateNote(const std::string& companySlug, const std::string& teamSlug, const Note& note) const;

  // Returns the accuracy of a GNSS receiver model in metres. Throws std::invalid_argument if receiverModel is empty.
  RoutineOf<double> GetGnssDeviceAccuracy(const std::string& receiverModel) const;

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
