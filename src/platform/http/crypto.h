// Hashes, signatures and their texts, by GnuTLS.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/base/error.h"

namespace tamber::platform {

using Digest = std::array<uint8_t, 32>;

inline std::span<const uint8_t> bytes_of(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

Digest sha256(std::span<const uint8_t> bytes);
std::array<uint8_t, 16> md5(std::span<const uint8_t> bytes);  // these two where a protocol asks for them
std::array<uint8_t, 20> sha1(std::span<const uint8_t> bytes);
Digest hmac_sha256(std::span<const uint8_t> key, std::string_view text);

// With the private key of a PEM text: PKCS #1, version 1.5, over SHA-256.
Result<std::string> sign_rsa_sha256(std::string_view pem, std::string_view text);

std::string to_hex(std::span<const uint8_t> bytes);

// With "+/" and "=" at the end, or for URLs: "-_" and none.
std::string to_base64(std::span<const uint8_t> bytes, bool for_urls = false);
// Nothing that can't be read: an error.
Result<std::string> from_base64(std::string_view text);

}  // namespace tamber::platform
