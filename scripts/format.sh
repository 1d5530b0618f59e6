#!/usr/bin/env bash
# Formats the C++ code; with --check, only lists the lines that clang-format would change, and fails if there are any.
set -euo pipefail
cd "$(dirname "$0")/.."
options=(-i)
if [[ ${1:-} == --check ]]; then options=(--dry-run --Werror); fi
git ls-files '*.cc' '*.h' | xargs clang-format "${options[@]}"
