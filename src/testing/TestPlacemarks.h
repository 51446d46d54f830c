// The placemarks that a test lets stand, without a scene.
#pragma once

#include "Component.h"
#include "IPlacemarksManager.h"

namespace plom {

struct TestPlacemarks : Component, IPlacemarksManager {
  PlacemarkRefs Standing;

  PlacemarkRefPtr AddPlacemark(const PlacemarkPtr&, const GeoCoordinate&) override { return nullptr; }
  void DeletePlacemark(const PlacemarkRef&) override {}
  void ReloadLayer(const Guid&) override {}
  PlacemarkRefPtr FindPlacemarkRef(const Guid&, const Guid&, const std::string& id) const override {
    return FindPlacemarkRef({}, id);
  }
  PlacemarkRefPtr FindPlacemarkRef(const Guid&, const std::string& id) const override {
    return FindIf([&](const PlacemarkRef& one) { return one.PlacemarkViewModel->Id == id; });
  }
  PlacemarkRefPtr FindPlacemarkRef(const PlacemarkController& thing) const override {
    return FindIf([&](const PlacemarkRef& one) { return one.PlacemarkController == &thing; });
  }
  void SelectPlacemark(const Guid&, const std::string&) const override {}
  PlacemarkRefs GetAllPlacemasks() const override { return Standing; }
  TexturePtr GetPlacemarkGisSymbol(const std::string&) const override { return nullptr; }

 private:
  template <class Condition>
  PlacemarkRefPtr FindIf(const Condition& fits) const {
    for (const PlacemarkRefPtr& one : Standing)
      if (fits(*one)) return one;
    return nullptr;
  }
};

}  // namespace plom
