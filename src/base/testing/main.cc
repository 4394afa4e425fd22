// The entry of every test program.

#include <gmock/gmock.h>

#include "base/testing/child_process.h"
#include "base/threads/wait_order.h"

int main(int argc, char** argv) {
  kelbrant::WaitOrder::is_enforced = true;
  kelbrant::detail::run_child_main_if_asked(argc, argv);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
