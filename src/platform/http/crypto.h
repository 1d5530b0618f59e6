// Hashes, HMAC, RSA signatures, hexadecimal and Base64 text, by GnuTLS.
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
std::array<uint8_t, 16> md5(std::span<const uint8_t> bytes);  // MD5 and SHA-1 only where a protocol requires them
std::array<uint8_t, 20> sha1(std::span<const uint8_t> bytes);
Digest hmac_sha256(std::span<const uint8_t> key, std::string_view text);

// RSA signature (PKCS #1 v1.5 over SHA-256) with a private key in PEM.
Result<std::string> sign_rsa_sha256(std::string_view pem, std::string_view text);

std::string to_hex(std::span<const uint8_t> bytes);

// Standard Base64 with padding, or the URL-safe alphabet ("-_") without.
std::string to_base64(std::span<const uint8_t> bytes, bool for_urls = false);
// Fails if the text is not valid Base64.
Result<std::string> from_base64(std::string_view text);

}  // namespace tamber::platform
