// Reads the accuracy and the state of a receiver from a location's extras. Companion applications use different
// formats.
#pragma once

#include <memory>
#include <optional>

#include "Extras.h"
#include "GnssMetaInfo.h"

namespace plom {

// Base class of the readers, one for each format. Its virtual functions read the values that differ in the formats.
class IExtrasProvider {
 public:
  explicit IExtrasProvider(Extras extras) : _extras(std::move(extras)) {}
  virtual ~IExtrasProvider() = default;

  double GetHrms() const { return _extras.GetDouble("hrms", 0); }
  double GetVrms(double defaultValue) const { return _extras.GetDouble("vrms", defaultValue); }
  virtual double Get3drms() const = 0;
  virtual std::optional<double> GetUndulation() const = 0;  // metres; empty if missing
  virtual std::optional<Duration> GetUtcTime() const = 0;   // of the fix; empty if missing or invalid
  virtual int GetNumberOfSatellitesInView() const = 0;
  double GetHdop() const { return _extras.GetDouble("hdop", 0); }
  double GetVdop() const { return _extras.GetDouble("vdop", 0); }
  double GetPdop() const { return _extras.GetDouble("pdop", 0); }
  Duration GetDiffAge() const;
  virtual int GetDiffId() const = 0;
  GnssFixQuality GetDiffStatus() const { return _extras.GetEnum("diffStatus", GnssFixQuality::Undefined); }
  std::string GetReceiverModel() const { return _extras.GetText("receiverModel", ""); }
  const std::string& GetRaw() const { return _extras.Raw(); }

 protected:
  const Extras _extras;
};

class EosToolsProExtrasProvider : public IExtrasProvider {
 public:
  using IExtrasProvider::IExtrasProvider;
  double Get3drms() const override { return _extras.GetDouble("3drms", 0); }
  std::optional<double> GetUndulation() const override;
  std::optional<Duration> GetUtcTime() const override;  // exactly "HHmmss.ff"
  int GetNumberOfSatellitesInView() const override { return _extras.GetInteger("satellites", 0); }
  int GetDiffId() const override { return _extras.GetInteger("diffID", 0); }
};

class CatalystExtrasProvider : public IExtrasProvider {
 public:
  using IExtrasProvider::IExtrasProvider;
  double Get3drms() const override;
  std::optional<double> GetUndulation() const override { return {}; }
  std::optional<Duration> GetUtcTime() const override;  // "HHmmss", with or without a fraction
  int GetNumberOfSatellitesInView() const override { return _extras.GetInteger("satellitesView", 0); }
  int GetDiffId() const override { return 0; }
};

// Creates the reader for the companion application that the value "mockProvider" names. The default is a
// CatalystExtrasProvider.
std::unique_ptr<IExtrasProvider> CreateExtrasProvider(const std::vector<std::pair<std::string, std::string>>& data,
                                                      const LogPtr& log);

}  // namespace plom
