// Writes a script of random fingers, turns, pauses and lost networks: plom-random-fingers SEED GESTURES [LINK].
// The same seed gives the same script everywhere. It ends in the scene, to which every screen must lead back.
#include <cstdlib>
#include <iostream>
#include <random>
#include <string>

namespace {

constexpr int SHORT_SIDE = 540, LONG_SIDE = 1140;  // pixels of the simulated phone
constexpr const char* THE_SCENE = "/DynamicObjects/InfoBubble/Screen/Scene/SceneTools/Tools";
// What ends each screen, the gentlest first. The map leads back through the streets' pictures, and the last button of a
// question goes on.
constexpr const char* WAYS_BACK =
    "Close Cancel Back HideSearch Lower Done Stop Skip Next Choice ClosePit SceneButton StreetView Button "
    "DropDownWindow DatePicker";

class Fingers {
 public:
  explicit Fingers(unsigned long seed) : _random(seed) {}

  void Start() {
    std::cout << "wait-log \"End load scene\" 60\n"
              << "wait 5\n";
  }
  void Gesture();
  // Whoever was signed out is signed in again by the link. The phone looks up, where nothing stands that could show its
  // name in place of the tools.
  void ComeBack(const std::string& link) {
    _isLying = false;
    std::cout << "rotate portrait\nnetwork up\nkeyboard hidden\nar tracking\npose 0 1.5 0 0 -30\nwait 1\n";
    if (!link.empty()) std::cout << "link \"" << link << "\"\nwait 5\n";
    std::cout << "leave " << THE_SCENE << " \"" << WAYS_BACK << "\"\n";
  }

 private:
  int Below(int limit) { return static_cast<int>(_random() % static_cast<unsigned>(limit)); }
  int Width() const { return _isLying ? LONG_SIDE : SHORT_SIDE; }
  int Height() const { return _isLying ? SHORT_SIDE : LONG_SIDE; }
  // Most of what can be touched stands near the edges.
  int Along(int length) {
    const int place = Below(length), edge = length / 8;
    return Below(2) == 0 ? place : Below(2) == 0 ? place % edge : length - 1 - place % edge;
  }
  std::string Place() {
    const int x = Along(Width()), y = Along(Height());
    return std::to_string(x) + " " + std::to_string(y);
  }
  std::string Seconds(int mostTenths) { return "0." + std::to_string(1 + Below(mostTenths)); }
  void Turn();
  void Disturb();

  std::mt19937_64 _random;
  bool _isLying = false;
};

void Fingers::Gesture() {
  const int kind = Below(100);
  const std::string place = Place();
  const std::string tap = "drag " + place + " " + place + " 0\n";  // also where a screen refuses to turn
  if (kind < 25)
    std::cout << tap;
  else if (kind < 52)
    std::cout << "tap-any " << Below(1000) << "\n";
  else if (kind < 58)
    std::cout << "tap-any " << Below(1000) << " " << Below(1000) << "\n";
  else if (kind < 62)
    std::cout << tap << tap;
  else if (kind < 66)
    std::cout << "tap-both " << place << " " << Place() << "\n";
  else if (kind < 76)
    std::cout << "drag " << place << " " << Place() << " " << Seconds(6) << "\n";
  else if (kind < 82)
    std::cout << "flick " << place << " " << Place() << "\n";
  else if (kind < 84)
    std::cout << "pinch " << place << " " << 50 + Below(300) << " " << 50 + Below(300) << " " << Seconds(4) << "\n";
  else if (kind < 86)
    std::cout << "turn " << place << " " << Below(180) - 90 << " " << Seconds(4) << "\n";
  else if (kind < 89)
    std::cout << "keys \"" << (Below(2) == 0 ? "12" : "été") << "\"\n";
  else if (kind < 92)
    Turn();
  else if (kind < 95)
    Disturb();
  else
    std::cout << "wait " << Below(3) << "." << Below(10) << "\n";
}

void Fingers::Turn() {
  constexpr const char* ORIENTATIONS[]{"portrait", "landscape-left", "landscape-right"};
  const int orientation = Below(3);
  _isLying = orientation != 0;
  std::cout << "rotate " << ORIENTATIONS[orientation] << "\nwait 0.3\n";
}

void Fingers::Disturb() {
  constexpr const char* DISTURBANCES[]{"app pause\nwait 1\napp resume",
                                       "network down",
                                       "network up",
                                       "network up",
                                       "ar lost",
                                       "ar tracking",
                                       "ar tracking",
                                       "ar lost\nwait 1\nar anew"};
  const int disturbance = Below(9);
  if (disturbance < 8)
    std::cout << DISTURBANCES[disturbance] << "\n";
  else
    std::cout << "pose " << Below(40) - 20 << " 1.5 " << Below(40) - 20 << " " << Below(360) << " " << Below(80)
              << "\n";
}

}  // namespace

int main(int count, char** arguments) {
  const long gestures = count > 2 ? std::atol(arguments[2]) : 0;
  if (gestures <= 0 || count > 4) {
    std::cerr << "plom-random-fingers SEED GESTURES [LINK] writes a script of random gestures to its output.\n"
                 "LINK signs in again whoever was signed out by them.\n";
    return 2;
  }
  constexpr long A_WHILE = 250;
  const std::string link = count > 3 ? arguments[3] : "";
  Fingers fingers(std::strtoul(arguments[1], nullptr, 10));
  fingers.Start();
  for (long i = 1; i <= gestures; ++i) {
    fingers.Gesture();
    if (i % A_WHILE == 0 || i == gestures) fingers.ComeBack(link);
  }
}
