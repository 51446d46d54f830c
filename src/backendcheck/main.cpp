// Sends the main requests of a phone to the backend, and prints the results:
// plom-backend-check [--server URL] [--link TOKEN]
#include <cstdio>
#include <thread>

#include "AppSettings.h"
#include "DataCollectionApiClient.h"
#include "Engine.h"
#include "EngineLog.h"
#include "ExecutionContext.h"
#include "Http.h"
#include "IdentityApiClient.h"
#include "Image.h"
#include "LandscapeApiFacade.h"
#include "MediaApiClient.h"
#include "Phone.h"
#include "PlacemarkApiFacade.h"
#include "Refusal.h"
#include "SimulatedSystem.h"
#include "TemporaryFolder.h"
#include "TileId.h"

namespace {

using namespace plom;

// Serves both --help and the error text for an argument that cannot be used.
constexpr const char* USAGE =
    "plom-backend-check [--server URL] [--link TOKEN]\n"
    "Sends the requests of a phone to the server and prints the results.\n"
    "Creates an object, edits and deletes it, and uploads a photo, which stays on the server.\n"
    "  --server URL   address of the organisation's server (default: as configured)\n"
    "  --link TOKEN   sign in with this one-time token instead of the device's id\n";
constexpr int SEARCH_RADIUS = 100;  // metres
constexpr int TERRAIN_ZOOM = 17;
constexpr int PRINTED_GRID_SIZE = 5;  // rows and columns

struct Arguments {
  std::string ServerUrl;
  std::string SignInToken;
};

// Returns the name of an attribute that accepts any text, or an empty string.
std::string FindTextAttributeName(const PlacemarkCreationTemplateViewModel& creationTemplate) {
  // A template without a list of attributes counts as one without a match, so callers need to
  // check just for an empty name.
  if (!creationTemplate.AttributesInfos) return {};
  for (const auto& [name, attributeInfo] : *creationTemplate.AttributesInfos)
    if (attributeInfo.Type == AttributeType::SimpleValue && attributeInfo.FieldType == "string") return name;
  return {};
}

// The placeholders are numbered, as in {0}, and puts() adds the line break, so formats do not end
// with one.
template <class... Values>
void Print(std::string_view format, const Values&... values) {
  std::puts(Format(format, values...).c_str());
}

// Has to run before the other requests, as they use the identity in the session properties.
// DeviceId and DeviceName must already be there.
Routine SignIn(SessionPtr sessionProperties, std::string token) {
  const auto deviceId = sessionProperties->GetProperty<std::string>("DeviceId");
  const auto deviceName = sessionProperties->GetProperty<std::string>("DeviceName");
  const IdentityApiClient identityClient(AppSettings::Instance().IdentityServerUrl, sessionProperties);
  const auto signInTask = AsTask(
      token.empty() ? identityClient.SignInSuperDeviceByDeviceId(DeviceType::Android, deviceId, deviceName)
                    : identityClient.SignInDeviceCoroutine(token, false, DeviceType::Android, deviceId, deviceName));
  co_yield signInTask.Run();
  // Run() just waits for the end of the task. Result() then hands over the value or throws the
  // failure of the request.
  const IdentityPtr identity = signInTask.Result();
  if (!identity) throw std::runtime_error("The identity service returned no identity.");
  Print("Signed in. Companies of this device: {0}.", Join(identity->CompaniesSlugs, ", "));

  // Replaces the access token by an invalid one, so that the next request has to renew it.
  auto expiredIdentity = std::make_shared<IdentityViewModel>(*identity);
  // The copy keeps the rest of the identity, so only the access token is unusable.
  expiredIdentity->AccessToken = "expired";
  sessionProperties->SetProperty("IdentityData", IdentityPtr(expiredIdentity));
}

// Sends the first request after SignIn(), so this is the one that meets the invalid access token.
RoutineOf<CompanyPtr> ChooseCompany(SessionPtr sessionProperties) {
  const CompaniesApiClient companiesClient(AppSettings::Instance().BackendServerUrl, sessionProperties);
  const auto companiesTask = AsTask(companiesClient.GetCompanies());
  co_yield companiesTask.Run();
  const std::vector<CompanyPtr> companies = companiesTask.Result();
  // Read after the answer has arrived: a renewal has replaced the text "expired" by then. If it is
  // still there, the server took the request with the invalid token.
  const bool isTokenRenewed = sessionProperties->GetProperty<IdentityPtr>("IdentityData")->AccessToken != "expired";
  Print("An expired token was {0}.", isTokenRenewed ? "renewed" : "accepted");
  for (const CompanyPtr& company : companies) Print("  {0}, team {1}", company->Name, company->TeamName);
  // Has to come before front(), which must not be called on an empty list.
  if (companies.empty())
    throw std::runtime_error("This device has no access to any company. Sign in with another --link.");

  const CompanyPtr& firstCompany = companies.front();
  // The later steps take the default position and the layers from this second answer, not from the
  // entry in the list.
  const auto companyTask = AsTask(companiesClient.GetCompany(firstCompany->Slug, firstCompany->TeamSlug));
  co_yield companyTask.Run();
  co_yield companyTask.Result();
}

// Searches the same circle around the company's default position twice, first in general and then
// in the first layer, so that the two counts can be compared.
Routine ListPlacemarks(SessionPtr sessionProperties, CompanyPtr company) {
  const CompaniesApiClient companiesClient(AppSettings::Instance().BackendServerUrl, sessionProperties);
  PlacemarkSearchInRadiusRequest searchRequest;
  searchRequest.Latitude = company->DefaultLatitude;
  searchRequest.Longitude = company->DefaultLongitude;
  searchRequest.RadiusInMeters = SEARCH_RADIUS;
  searchRequest.Size = PlacemarkSize::Base;
  const auto searchTask =
      AsTask(companiesClient.GetPlacemarksInRadiusDelayed(company->Slug, company->TeamSlug, searchRequest));
  co_yield searchTask.Run();
  const PlacemarksSearchResultPtr searchResult = searchTask.Result();
  // The map sorts by layer name, so the printed order does not depend on the order in which the
  // placemarks arrive.
  std::map<std::string, int> countsByLayer;
  for (const PlacemarkPtr& placemark : searchResult->PlacemarkBaseDataList)
    ++countsByLayer[placemark->ValidateLayerHeaderText()];
  // The total is the Count of the answer, while the lines below it count the entries of the
  // returned list.
  Print("{0} placemarks within {1} m:", searchResult->Count, SEARCH_RADIUS);
  for (const auto& [layerName, placemarkCount] : countsByLayer) Print("  {0} {1}", placemarkCount, layerName);

  // front() needs at least one layer. A company without layers just skips the second search.
  if (company->Layers.empty()) co_return;
  const SceneLayerViewModel& layer = company->Layers.front();
  const auto layerSearchTask =
      AsTask(companiesClient.GetPlacemarksInRadius(company->Slug, company->TeamSlug, searchRequest, {layer.Id.Text()}));
  co_yield layerSearchTask.Run();
  Print("Of them {0} in the layer {1}.", layerSearchTask.Result()->Count, layer.Name);
}

// Requests the heights of the tile around the default position and prints a coarse sample of them,
// from edge to edge, instead of the whole grid.
Routine PrintTerrain(SessionPtr sessionProperties, CompanyPtr company) {
  const AppSettings& settings = AppSettings::Instance();
  const LandscapeApiFacade landscapeApi(settings.BingApiKey, settings.BackendServerUrl, sessionProperties);
  const TileId tileId = TileId::CoordinateToTileId({company->DefaultLatitude, company->DefaultLongitude}, TERRAIN_ZOOM);
  const auto terrainTask =
      AsTask(landscapeApi.GetTileData(company->Slug, TileDataType::BingElevation, {}, ToText(tileId)));
  co_yield terrainTask.Run();
  const EllipsoidData terrain = terrainTask.Result();
  Print("Terrain of tile {0}, {1} x {2} heights from {3:F2} to {4:F2} m:", tileId, terrain.Columns, terrain.Rows,
        terrain.Min, terrain.Max);
  // The summary line is printed even for a tile without heights, but there is nothing to sample,
  // and at() would throw.
  if (terrain.Heights.empty()) co_return;
  for (int row = 0; row < PRINTED_GRID_SIZE; ++row) {
    std::string rowText;
    for (int column = 0; column < PRINTED_GRID_SIZE; ++column) {
      const int lastIndex = terrain.Columns - 1;
      // Spreads five samples from the first to the last cell. With 33 columns, lastIndex is 32:
      // row 1 and column 2 give 1 * 32 / 4 * 33 + 2 * 32 / 4 = 264 + 16 = 280, and row 4 and
      // column 4 give 1,088, the last of 33 x 33 cells. The row is divided before it is multiplied
      // by Columns, which keeps the result at the start of a row. Rows use the column count too,
      // so the grid has to be square.
      const int cellIndex =
          row * lastIndex / (PRINTED_GRID_SIZE - 1) * terrain.Columns + column * lastIndex / (PRINTED_GRID_SIZE - 1);
      rowText += Format("  {0:F2}", terrain.Heights.at(static_cast<std::size_t>(cellIndex)));
    }
    Print("{0}", rowText);
  }
}

// Moves the point along the meridian only. With 0 it is the default position itself, where
// CheckPlacemarkChanges() creates the object.
GeometryDtoPtr CreatePointNear(const CompanyPtr& company, double degreesNorth) {
  const NewPosition position{company->DefaultLatitude + degreesNorth, company->DefaultLongitude, std::nullopt};
  return std::make_shared<PointDto>(position);
}

// Finds a template for points with a free-text attribute.
RoutineOf<TemplatePtr> FindTemplate(SessionPtr sessionProperties, CompanyPtr company) {
  const DataCollectionApiClient templatesClient(AppSettings::Instance().BackendServerUrl, sessionProperties);
  const auto templatesTask = AsTask(templatesClient.GetTemplates(company->Slug, company->TeamSlug));
  co_yield templatesTask.Run();
  // Takes the first match. Template is tested before it is used, and CheckPlacemarkChanges()
  // relies on that when it reads Template without a test of its own.
  for (const TemplatePtr& creationTemplate : templatesTask.Result())
    if (creationTemplate->Template && creationTemplate->Template->GeometryType == GeometryType::Point &&
        !FindTextAttributeName(*creationTemplate).empty()) {
      co_yield creationTemplate;
      // Ends the routine after the result, as it would otherwise go on to the next template and
      // finally to the exception.
      co_return;
    }
  throw std::runtime_error("The team has no template for a point with a text attribute.");
}

// Changes the text attribute and the position in two requests, then loads the record again to see
// whether both arrived.
Routine EditPlacemark(CompanyPtr company, Ref<PlacemarkApiFacade> placemarkApi, FeatureLayerAddress layer,
                      std::string placemarkId, TemplatePtr creationTemplate) {
  // A degree of latitude is about 111 km long, so 0.00009 * 111,000 m is about 10 m. This holds at
  // every latitude, unlike for longitude.
  constexpr double TEN_METRES_IN_DEGREES = 0.00009;
  const std::string attributeName = FindTextAttributeName(*creationTemplate);
  std::vector<KeyValue> attributeChanges;
  attributeChanges.push_back({attributeName, "checked"});
  AttributeValues attributeValues;
  attributeValues.emplace_back(attributeName, "checked");
  co_yield placemarkApi->UpdatePlacemarkAttributes(layer, placemarkId, creationTemplate->Template->DescriptionData,
                                                   attributeValues, attributeChanges);
  co_yield placemarkApi->EditPosition(layer, placemarkId, CreatePointNear(company, TEN_METRES_IN_DEGREES));

  const auto reloadTask = AsTask(placemarkApi->ReloadPlacemark(layer, placemarkId));
  co_yield reloadTask.Run();
  const PlacemarkFullPtr editedRecord = reloadTask.Result();
  // The pointer is null if the record lacks the attribute, and the optional is empty if it has no
  // value. An empty optional differs from "checked", so the double dereference in the message
  // below is reached just with a value.
  const std::optional<std::string>* storedValue = FindByKey(editedRecord->DynamicProperties, attributeName);
  // The object was created exactly at the default latitude, so this difference is the distance it
  // has moved.
  const double latitudeChange = editedRecord->Latitude - company->DefaultLatitude;
  if (!storedValue || *storedValue != "checked" ||
      std::abs(latitudeChange - TEN_METRES_IN_DEGREES) > GeoCoordinate::DEFAULT_PRECISION)
    throw std::runtime_error("The backend has not stored the edits.");
  Print("Edited and moved it: {0} is \"{1}\", latitude {2:F6}.", attributeName, **storedValue, editedRecord->Latitude);
}

// Checks the deletion by loading the record again, which has to fail, and for the right reason.
Routine DeletePlacemark(Ref<PlacemarkApiFacade> placemarkApi, FeatureLayerAddress layer, std::string placemarkId) {
  co_yield placemarkApi->DeletePlacemark(layer, placemarkId);
  const auto reloadTask = AsTask(placemarkApi->ReloadPlacemark(layer, placemarkId));
  co_yield reloadTask.Run();
  // IsFaulted() looks at the outcome without throwing, as a failure is the expected result here.
  if (!reloadTask.IsFaulted()) throw std::runtime_error("The placemark still exists.");
  // Another failure, such as a lost connection, says nothing about the deletion. Wait() throws it
  // again, so that it is reported as it is.
  if (!IsRecordDeleted(reloadTask.Exception())) reloadTask.Wait();
  Print("Deleted it.");
}

// Creates a placemark, edits it and deletes it again, even if editing fails.
Routine CheckPlacemarkChanges(SessionPtr sessionProperties, CompanyPtr company, Ref<PlacemarkApiFacade> placemarkApi) {
  // Nothing has been created yet at this point, so a missing template can end the check without
  // any cleaning up.
  const auto templateTask = AsTask(FindTemplate(sessionProperties, company));
  co_yield templateTask.Run();
  const TemplatePtr creationTemplate = templateTask.Result();
  const PlacemarkFullPtr templateRecord = creationTemplate->Template;
  const FeatureLayerAddress layer{company->Slug, company->TeamSlug, creationTemplate->DataSourceSlug,
                                  creationTemplate->FeatureLayerConfigurationId};
  const auto creationTask = AsTask(
      placemarkApi->CreatePlacemark(layer, templateRecord->Id, templateRecord->DescriptionData,
                                    templateRecord->DynamicProperties, templateRecord, CreatePointNear(company, 0)));
  co_yield creationTask.Run();
  // If the answer was lost, there is no id to delete the object by. The template and the position
  // are printed to help find it, and Result() below then throws the failure.
  if (creationTask.IsFaulted() && MayHaveStoredRecord(creationTask.Exception()))
    Print("It may have been created in spite of this, from the template {0}. Look at {1:F6}, {2:F6}.",
          creationTemplate->FeatureLayerName, company->DefaultLatitude, company->DefaultLongitude);
  const std::string placemarkId = creationTask.Result().Data;
  Print("Created {0} from the template {1}.", placemarkId, creationTemplate->FeatureLayerName);

  // The task keeps a failure of the edits until editTask.Wait(), so the deletion below runs in any
  // case.
  const auto editTask = AsTask(EditPlacemark(company, placemarkApi, layer, placemarkId, creationTemplate));
  co_yield editTask.Run();
  const auto deletionTask = AsTask(DeletePlacemark(placemarkApi, layer, placemarkId));
  co_yield deletionTask.Run();
  // Printed before the failures are thrown, as the id would otherwise not be mentioned again next
  // to the error.
  if (deletionTask.IsFaulted()) Print("{0} may still be on the server: delete it by hand.", placemarkId);
  // Waits in this order so that the first cause is reported: if both tasks failed, the failure of
  // the edits is thrown and the deletion is covered by the line above.
  editTask.Wait();
  deletionTask.Wait();
}

// Encodes a small image of one colour in memory, so the check needs no file. Nothing here removes
// the upload again.
Routine UploadPhoto(SessionPtr sessionProperties) {
  const MediaApiClient mediaClient(AppSettings::Instance().BackendServerUrl, sessionProperties);
  const auto uploadTask =
      AsTask(mediaClient.UploadFile("check.jpg", EncodeJpg(Image(64, 64, {0, 0.5f, 1, 1})), "TagsImage", "image/jpg"));
  co_yield uploadTask.Run();
  Print("Uploaded a photo to {0}.", uploadTask.Result());
}

// The order matters: SignIn() provides the identity, ChooseCompany() the company that all later
// steps need. The steps that change data come after those that just read.
Routine CheckAll(SessionPtr sessionProperties, std::string token, Ref<PlacemarkApiFacade> placemarkApi) {
  co_yield SignIn(sessionProperties, token);
  const auto companyTask = AsTask(ChooseCompany(sessionProperties));
  co_yield companyTask.Run();
  const CompanyPtr company = companyTask.Result();
  co_yield ListPlacemarks(sessionProperties, company);
  co_yield PrintTerrain(sessionProperties, company);
  co_yield CheckPlacemarkChanges(sessionProperties, company, placemarkApi);
  co_yield UploadPhoto(sessionProperties);
}

Arguments ParseArguments(int count, char** values) {
  Arguments arguments;
  // Reads pairs of a name and a value, starting after the program's name. "--server X --link Y"
  // gives a count of 5 and the names at 1 and 3. If a name is repeated, its last value wins.
  for (int i = 1; i < count; i += 2) {
    const std::string_view argumentName = values[i];
    std::string* argumentText = argumentName == "--server" ? &arguments.ServerUrl
                                : argumentName == "--link" ? &arguments.SignInToken
                                                           : nullptr;
    // Also refuses a name at the end without a value: "--link" alone gives i = 1 and a count of 2.
    // The entry after the last argument is a null pointer, which must not become a string.
    if (!argumentText || i + 1 == count)
      throw std::invalid_argument(std::string("Cannot use ") + values[i] + ".\n" + USAGE);
    *argumentText = values[i + 1];
  }
  return arguments;
}

// Sets up a phone without a screen or user and drives the engine by hand until CheckAll() has
// ended. Throws if a step of the check failed.
void RunCheck(const Arguments& arguments) {
  constexpr std::chrono::milliseconds FRAME_DURATION(10);
  // Has to come first, as the PlacemarkApiFacade below gets the address when it is created.
  if (!arguments.ServerUrl.empty()) AppSettings::Instance().ReplaceBackendServer(arguments.ServerUrl);
  // Declared before the engine and the scene object, so the folder is destroyed after them.
  const TemporaryFolder folder;
  SetCurrentPhone({.System = std::make_shared<SimulatedSystem>(folder.Path, false)});

  SetConsoleLogEnabled(false);  // failures are printed at the end

  Engine engine;
  const auto hostObject = SceneObject::Create("Check");
  hostObject->Add<ExecutionContext>();
  const SessionPtr sessionProperties = SessionProperties();
  auto& placemarkApi = hostObject->Add<PlacemarkApiFacade>(AppSettings::Instance().BackendServerUrl, sessionProperties);
  const auto checkTask = AsTask(CheckAll(sessionProperties, arguments.SignInToken, &placemarkApi));
  RunCoroutine(checkTask, placemarkApi);
  // The routines advance when the engine runs a frame, so waiting for the task without this loop
  // would never end.
  while (!checkTask.IsCompleted()) {
    engine.RunFrame();
    // Limits the loop to at most 100 frames a second, so that waiting for the server does not keep
    // a processor core busy.
    std::this_thread::sleep_for(FRAME_DURATION);
  }
  // The task is complete by now, so this does not wait, but throws the failure of the check if
  // there was one.
  checkTask.Wait();
}

}  // namespace

int main(int argumentCount, char** argumentValues) {
  // fputs() and not puts(), as the text already ends with a line break. The comma operator makes 0
  // the exit code.
  if (argumentCount == 2 && std::string_view(argumentValues[1]) == "--help") return std::fputs(USAGE, stdout), 0;
  // Parsing is inside the try block too, so a wrong argument is printed with the usage text and
  // gives exit code 1.
  try {
    RunCheck(ParseArguments(argumentCount, argumentValues));
    std::puts("All is well.");
    return 0;
  } catch (const RequestFailure& failure) {
    std::fprintf(stderr, "%s\n", failure.Reason.ErrorMessage.c_str());
    // Without a response there was no answer to judge, so a wrong address or a stopped server is a
    // likely cause. If the server did answer, its reason is enough.
    if (!failure.Response)
      std::fprintf(stderr, "Is the backend running at %s? --server names another.\n",
                   AppSettings::Instance().BackendServerUrl.c_str());
    return 1;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
