// Constants that several folders share. Many are unused.
#pragma once

#include <string_view>

#include "Placement.h"

namespace plom::Constants {

inline constexpr std::string_view PRODUCT_NAME = "Plom";
inline constexpr std::string_view API_VERSION = "14.3";

inline constexpr int DEFAULT_SCENE_RADIUS = 100;    // metres; unused: the scene has limits of its own
inline constexpr int SCENE_LANDSCAPE_RADIUS = 120;  // metres; unused: the terrain has limits of its own

inline constexpr std::string_view ROOT = "DynamicObjects";
inline constexpr std::string_view SURFACE_CONTAINER = "SurfaceContainer";
inline constexpr std::string_view WORLD_DIRECTIONS = "StaticObjects/WorldDirections";
// Tag of objects that are never under the cursor. They also hide the objects behind them from the cursor.
inline constexpr std::string_view OCCLUSION_TAG = "Occlusion";

inline constexpr int TOOLTIP_DELAY = 1;                             // seconds
inline constexpr float TUBE_TOOLTIP_DELAY = 0.5f;                   // seconds
inline constexpr float DISPLAY_PLACEMARK_ONHOVER_DELAY = 0.5f;      // seconds
inline constexpr float TOUCHABLE_MIN_DISTANCE_HOLOLENS2 = 0.2f;     // metres
inline constexpr float INTERACTABLE_MIN_DISTANCE_HOLOLENS1 = 1.0f;  // metres

inline constexpr int DEFAULT_ZOOM = 19;
inline constexpr float FEET_SIZE = 3.2808399f;  // feet per metre
inline constexpr float EARTH_RADIUS_IN_METERS = 6378137.0f;
inline constexpr float METERS_IN_CENTIMETERS = 0.01f;
inline constexpr float CENTIMETERS_IN_METERS = 100.0f;

inline constexpr std::string_view INTERNET_CONNECTION_LOST_MESSAGE = "Internet connection unavailable";
inline constexpr int NO_INTERNET_CONNECTION_DELAY = 1;       // seconds
inline constexpr int WAITING_INTERNET_CONNECTION_DELAY = 1;  // seconds between checks while there is no network

inline constexpr std::string_view HTTP_PREFIX = "http";  // unused: links start with http:// or https://
inline constexpr short UNIX_TIME_MIN_LENGTH = 11;        // characters; shorter numbers are not read as Unix times
inline constexpr short UNIX_TIME_MAX_LENGTH = 13;
inline constexpr int GOOGLE_STREET_VIEW_MAX_TEXTURE_SIZE = 640;  // pixels

inline constexpr float USER_HEIGHT = 1.65f;          // metres; assumed height of a person
inline constexpr float MOBILE_DEVICE_HEIGHT = 1.2f;  // metres; assumed height of a hand-held phone above the ground
inline constexpr std::string_view INTERNAL_DEVICE_NAME = "Internal device";
inline constexpr std::string_view INTERNAL_DEVICE_ID = "Internal device ID";
inline constexpr float DATA_SEND_INTERVAL_SECONDS = 0.1f;
inline constexpr float VERTICAL_DRIFT_TOLERANCE_METERS = 0.05f;
inline constexpr Vector3 OUT_OF_BOUNDS_POINT{999, 999, 999};  // returned for points outside a surface

inline constexpr std::string_view OPTIONS_FILE_NAME = "options.json";

namespace TelemetryEvents {
inline constexpr std::string_view APP_START = "app_started";
inline constexpr std::string_view APP_END = "app_ended";
inline constexpr std::string_view APP_SUSPEND = "app_suspended";
inline constexpr std::string_view APP_RESUME = "app_resumed";
inline constexpr std::string_view CALIBRATION_START = "calibration_started";
inline constexpr std::string_view CALIBRATION_END = "calibration_ended";
inline constexpr std::string_view CALIBRATION_STATE_CHANGED = "calibration_state_changed";
inline constexpr std::string_view CALIBRATION_ZOOM_CHANGED = "calibration_zoom_changed";
inline constexpr std::string_view CALIBRATION_CONFIRM_POSITION = "calibration_map_position_confirmed";
inline constexpr std::string_view CALIBRATION_CONFIRM_DIRECTION = "calibration_map_direction_confirmed";
inline constexpr std::string_view CALIBRATION_RETURN_TO_POSITION = "calibration_map_return_to_position_calibration";
inline constexpr std::string_view WALK_DIRECTION_DETECTOR_STATE = "walk_direction_detector_state";
inline constexpr std::string_view WALK_DIRECTION_UPDATE_STATE = "walk_direction_update_state";
inline constexpr std::string_view WALK_DIRECTION_DETECTOR_RESET = "walk_direction_detectotion_reset";
inline constexpr std::string_view NOTE_CREATION = "note_created";
inline constexpr std::string_view FILE_UPLOADING = "file_uploaded";
inline constexpr std::string_view REALITY_CAPTURE_VIDEO_RECORD = "reality_capture_video_recording";
inline constexpr std::string_view SCENE_START_LANDSCAPE_LOAD = "scene_start_landscape_loading";
inline constexpr std::string_view SCENE_FINISH_LANDSCAPE_LOAD = "scene_finish_landscape_loading";
inline constexpr std::string_view SCENE_START_PLACEMARKS_LOAD = "scene_start_placemarks_loading";
inline constexpr std::string_view SCENE_FINISH_PLACEMARKS_LOAD = "scene_finish_placemarks_loading";
inline constexpr std::string_view COMPANY_CHANGED = "company_changed";
inline constexpr std::string_view USER_LOCATION = "user_location";
}  // namespace TelemetryEvents

}  // namespace plom::Constants
