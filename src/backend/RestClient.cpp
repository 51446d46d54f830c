#include "RestClient.h"

#include "Constants.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

std::string DescribeForLog(const RestParameters& parameters) {
  std::vector<std::string> texts;
  for (const auto& [name, value] : parameters)
    if (!IsSecretParameter(name)) texts.push_back(name + "=" + value);
  return Join(texts, ", ");
}

}  // namespace

RoutineOf<std::string> BytesOf(RoutineOf<HttpResponsePtr> sending) {
  const auto task = AsTask(std::move(sending));
  co_yield task.Run();
  co_yield task.Result()->Body;
}

RestClient::RestClient(std::string baseAddress, SessionPtr executionContext, RestParameters defaults)
    : _baseAddress(std::move(baseAddress)), _session(std::move(executionContext)), _defaults(std::move(defaults)) {
  ThrowIfEmpty(_baseAddress, "apiDomain");
  ThrowIfEmpty(_session, "executionContext");
  while (_baseAddress.ends_with('/')) _baseAddress.pop_back();
}

RoutineOf<HttpResponsePtr> RestClient::SendAndYield(RestClient client, RestRequest request) {
  const auto exchange = client.Prepare(std::move(request));
  co_yield exchange->Send();
  co_yield exchange->Response();
}

std::shared_ptr<HttpExchange> RestClient::Prepare(RestRequest request) const {
  HttpExchange::Summary summary{request.Method, request.Resource, DescribeForLog(request.Parameters)};
  const bool isAuthorized = request.IsAuthorized;
  const bool hasSecretAnswer = request.HasSecretAnswer;
  HttpRequest built = Build(std::move(request));
  built.ConnectTimeoutSeconds = 0;
  auto exchange = std::make_shared<HttpExchange>(std::move(built), _session, std::move(summary));
  exchange->IsAuthorized = isAuthorized;
  exchange->HasSecretAnswer = hasSecretAnswer;
  return exchange;
}

HttpRequest RestClient::Build(RestRequest request) const {
  for (const RequiredArgument& argument : request.Required)
    if (argument.IsMissing) throw std::invalid_argument(argument.Problem);

  RestParameters parameters = std::move(request.Parameters);
  parameters.insert(parameters.end(), _defaults.begin(), _defaults.end());
  HttpRequest built;
  built.Method = std::move(request.Method);
  built.Url =
      _baseAddress + (request.Resource.starts_with('/') ? "" : "/") + FillUrlTemplate(request.Resource, parameters);
  built.Headers = std::move(request.Headers);
  if (!request.Body.empty()) built.Headers.emplace_back("Content-Type", std::move(request.ContentType));
  built.Body = std::move(request.Body);
  built.Form = std::move(request.Form);
  built.IsIdempotent = request.IsIdempotent;
  built.TimeoutSeconds = request.TimeoutSeconds;
  built.IdleTimeoutSeconds = request.IdleTimeoutSeconds;
  built.MaximumAnswerBytes = request.MaximumAnswerBytes;
  return built;
}

RestParameters ApiVersionParameter(ILog& log) {
  const std::string version(Constants::API_VERSION);
  log.LogInfoFormat("Next api-version is used: {0}", version);
  return {{"api-version", version}};
}

}  // namespace plom
