#!/usr/bin/env bash
# Builds and runs the C++ tests of some libraries, for quick turns while working on them:
#   scripts/test.sh platform-arrow tamber-io -- --gtest_filter='Ipc*'
# KIND=thread runs them under ThreadSanitizer.
set -euo pipefail
cd "$(dirname "$0")/.."
libraries=()
while (($#)) && [[ $1 != -- ]]; do libraries+=("${1}_test"); shift; done
(($#)) && shift
kind=${KIND:-check}
scripts/build.sh "$kind" "${libraries[@]}"
for test in "${libraries[@]}"; do
  "$(find "${TAMBER_BUILD_DIR:-build}/$kind/src" -name "$test" -type f)" --gtest_brief=1 "$@"
done
