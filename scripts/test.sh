#!/usr/bin/env bash
# Builds and runs the C++ tests of some libraries, for quick turns while working on them, or of all:
#   scripts/test.sh platform-arrow tamber-io -- --gtest_filter='Ipc*'
# KIND=thread runs them under ThreadSanitizer.
set -euo pipefail
cd "$(dirname "$0")/.."
tests=()
while (($#)) && [[ $1 != -- ]]; do tests+=("${1}_test"); shift; done
(($#)) && shift
kind=${KIND:-check}
# Packaged libraries come without the instrumentation that would show how they order things.
export TSAN_OPTIONS=${TSAN_OPTIONS:-ignore_noninstrumented_modules=1}
scripts/build.sh "$kind" "${tests[@]:-all_tests}"
mapfile -t programs < <(sed '/./!d' "build/$kind/tests.txt")
status=0
for program in "${programs[@]}"; do
  if ((${#tests[@]} == 0)) || [[ " ${tests[*]} " == *" ${program##*/} "* ]]; then
    "$program" --gtest_brief=1 "$@" || status=1
  fi
done
exit $status
