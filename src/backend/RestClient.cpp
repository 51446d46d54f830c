#include "RestClient.h"

#include "Constants.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

std::string DescribeParametersForLog(const RestParameters& parameters) {
  std::vector<std::string> parameterTexts;
  for (const auto& [name, value] : parameters)
    if (!IsSecretParameter(name)) parameterTexts.push_back(name + "=" + value);
  return Join(parameterTexts, ", ");
}

}  // namespace

RoutineOf<std::string> LoadResponseBody(RoutineOf<HttpResponsePtr> request) {
  const auto requestTask = AsTask(std::move(request));
  co_yield requestTask.Run();
  co_yield requestTask.Result()->Body;
}

RestClient::RestClient(std::string baseAddress, SessionPtr executionContext, RestParameters defaultParameters)
    : _baseAddress(std::move(baseAddress)),
      _sessionProperties(std::move(executionContext)),
      _defaultParameters(std::move(defaultParameters)) {
  ThrowIfEmpty(_baseAddress, "apiDomain");
  ThrowIfEmpty(_sessionProperties, "executionContext");
  while (_baseAddress.ends_with('/')) _baseAddress.pop_back();
}

RoutineOf<HttpResponsePtr> RestClient::SendAndGetResponse(RestClient client, RestRequest request) {
  const auto exchange = client.CreateExchange(std::move(request));
  co_yield exchange->Send();
  co_yield exchange->Response();
}

std::shared_ptr<HttpExchange> RestClient::CreateExchange(RestRequest request) const {
  HttpExchange::RequestSummary summary{request.Method, request.UrlTemplate,
                                       DescribeParametersForLog(request.Parameters)};
  const bool isAuthorized = request.IsAuthorized;
  const bool hasSecretResponse = request.HasSecretResponse;
  HttpRequest httpRequest = Build(std::move(request));
  httpRequest.ConnectTimeoutSeconds = 0;
  auto exchange = std::make_shared<HttpExchange>(std::move(httpRequest), _sessionProperties, std::move(summary));
  exchange->IsAuthorized = isAuthorized;
  exchange->HasSecretResponse = hasSecretResponse;
  return exchange;
}

HttpRequest RestClient::Build(RestRequest request) const {
  for (const RequiredArgument& argument : request.RequiredArguments)
    if (argument.IsMissing) throw std::invalid_argument(argument.ErrorMessage);

  RestParameters parameters = std::move(request.Parameters);
  parameters.insert(parameters.end(), _defaultParameters.begin(), _defaultParameters.end());
  HttpRequest httpRequest;
  httpRequest.Method = std::move(request.Method);
  httpRequest.Url = _baseAddress + (request.UrlTemplate.starts_with('/') ? "" : "/") +
                    FillUrlTemplate(request.UrlTemplate, parameters);
  httpRequest.Headers = std::move(request.Headers);
  if (!request.Body.empty()) httpRequest.Headers.emplace_back("Content-Type", std::move(request.ContentType));
  httpRequest.Body = std::move(request.Body);
  httpRequest.Form = std::move(request.Form);
  httpRequest.IsIdempotent = request.IsIdempotent;
  httpRequest.TimeoutSeconds = request.TimeoutSeconds;
  httpRequest.IdleTimeoutSeconds = request.IdleTimeoutSeconds;
  httpRequest.MaxResponseBytes = request.MaxResponseBytes;
  return httpRequest;
}

RestParameters ApiVersionParameter(ILog& log) {
  const std::string version(Constants::API_VERSION);
  log.LogInfoFormat("Next api-version is used: {0}", version);
  return {{"api-version", version}};
}

}  // namespace plom
