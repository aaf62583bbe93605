// Lives of the controller: start, stop, power cuts.
#include "tests/system/controller_fixture.h"

namespace {

using namespace host;

class LifeTest : public ControllerTest {};

TEST_F(LifeTest, StartsAndStopsAndStartsAgain) {
  start();
  stop();
  controller.reset();
  start();
}

}  // namespace
