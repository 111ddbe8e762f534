// Tests run in the locale that every program chooses when the environment names none, and other
// accounts can read the files that tests make.

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <clocale>

int main(int argc, char** argv) {
  setlocale(LC_ALL, "C.UTF-8");
  umask(022);
  testing::InitGoogleTest(&argc, argv);
  // A skipped test counts as a failure: it has said why it can't run, and has shown nothing.
  return RUN_ALL_TESTS() != 0 || testing::UnitTest::GetInstance()->skipped_test_count() > 0;
}
