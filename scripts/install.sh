#!/usr/bin/env bash
# Installs what is missing on Debian 12, system packages and then npm packages: what the addon and the first example
# need, and with `scripts/install.sh test` what tests and benchmarks need too. Does nothing, quickly, when all is there.
set -euo pipefail
cd "$(dirname "$0")/.."

packages=(
  cmake ninja-build g++ ccache mold pkg-config
  protobuf-compiler libprotobuf-dev flatbuffers-compiler libflatbuffers-dev
  libzstd-dev liblz4-dev nlohmann-json3-dev libfmt-dev
  libre2-dev libutf8proc-dev libstemmer-dev
  libcurl4-gnutls-dev libgnutls28-dev libpugixml-dev
)
omit=(--omit=dev)
if [[ ${1:-} == test ]]; then
  packages+=(clang-format libgtest-dev libbenchmark-dev libfaiss-dev libhnswlib-dev libsqlite3-dev)
  omit=()
fi
# The query fails when it has never heard of one of them, as on a fresh machine.
installed=$({ dpkg-query -W -f '${Package} ${db:Status-Abbrev}\n' "${packages[@]}" 2>/dev/null || true; } |
  awk '$2 == "ii" {print $1}')
missing=()
for package in "${packages[@]}"; do
  grep -qx "$package" <<<"$installed" || missing+=("$package")
done
if ((${#missing[@]})); then
  echo "Installing ${missing[*]}"
  sudo=()
  if ((EUID != 0)); then sudo=(sudo); fi
  "${sudo[@]}" apt-get update -qq
  "${sudo[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
fi

if [[ ! -f node_modules/.package-lock.json || package-lock.json -nt node_modules/.package-lock.json ||
      (${#omit[@]} == 0 && ! -d node_modules/typescript) ]]; then
  npm ci "${omit[@]}" --no-audit --no-fund --loglevel=error
  touch node_modules/.package-lock.json
fi
