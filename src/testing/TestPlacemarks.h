// A placemarks manager without a scene. The test sets its placemarks.
#pragma once

#include "Component.h"
#include "IPlacemarksManager.h"

namespace plom {

struct TestPlacemarks : Component, IPlacemarksManager {
  PlacemarkRefs Placemarks;

  PlacemarkRefPtr AddPlacemark(const PlacemarkPtr&, const GeoCoordinate&) override { return nullptr; }
  void DeletePlacemark(const PlacemarkRef&) override {}
  void ReloadLayer(const Guid&) override {}
  PlacemarkRefPtr FindPlacemarkRef(const Guid&, const Guid&, const std::string& id) const override {
    return FindPlacemarkRef({}, id);
  }
  PlacemarkRefPtr FindPlacemarkRef(const Guid&, const std::string& id) const override {
    return FindIf([&](const PlacemarkRef& placemark) { return placemark.PlacemarkViewModel->Id == id; });
  }
  PlacemarkRefPtr FindPlacemarkRef(const PlacemarkController& controller) const override {
    return FindIf([&](const PlacemarkRef& placemark) { return placemark.PlacemarkController == &controller; });
  }
  void SelectPlacemark(const Guid&, const std::string&) const override {}
  PlacemarkRefs GetAllPlacemasks() const override { return Placemarks; }
  TexturePtr GetPlacemarkGisSymbol(const std::string&) const override { return nullptr; }

 private:
  template <class Condition>
  PlacemarkRefPtr FindIf(const Condition& condition) const {
    for (const PlacemarkRefPtr& placemark : Placemarks)
      if (condition(*placemark)) return placemark;
    return nullptr;
  }
};

}  // namespace plom
