#include "platform/http/crypto.h"

#include <gnutls/abstract.h>
#include <gnutls/crypto.h>

#include <memory>

namespace tamber::platform {
namespace {

gnutls_datum_t datum(std::string_view text) {
  return {reinterpret_cast<unsigned char*>(const_cast<char*>(text.data())), static_cast<unsigned>(text.size())};
}

}  // namespace

Digest sha256(std::span<const uint8_t> bytes) {
  Digest digest;
  gnutls_hash_fast(GNUTLS_DIG_SHA256, bytes.data(), bytes.size(), digest.data());
  return digest;
}

std::array<uint8_t, 16> md5(std::span<const uint8_t> bytes) {
  std::array<uint8_t, 16> digest;
  gnutls_hash_fast(GNUTLS_DIG_MD5, bytes.data(), bytes.size(), digest.data());
  return digest;
}

std::array<uint8_t, 20> sha1(std::span<const uint8_t> bytes) {
  std::array<uint8_t, 20> digest;
  gnutls_hash_fast(GNUTLS_DIG_SHA1, bytes.data(), bytes.size(), digest.data());
  return digest;
}

Digest hmac_sha256(std::span<const uint8_t> key, std::string_view text) {
  Digest digest;
  gnutls_hmac_fast(GNUTLS_MAC_SHA256, key.data(), key.size(), text.data(), text.size(), digest.data());
  return digest;
}

Result<std::string> sign_rsa_sha256(std::string_view pem, std::string_view text) {
  auto failed = [](int code) { return fail(kBadSetting, std::string("the private key: ") + gnutls_strerror(code)); };
  gnutls_privkey_t made = nullptr;
  if (int code = gnutls_privkey_init(&made)) return failed(code);
  std::unique_ptr<std::remove_pointer_t<gnutls_privkey_t>, decltype(&gnutls_privkey_deinit)> key(made,
                                                                                                 gnutls_privkey_deinit);
  auto key_text = datum(pem), signed_text = datum(text);
  if (int code = gnutls_privkey_import_x509_raw(key.get(), &key_text, GNUTLS_X509_FMT_PEM, nullptr, 0))
    return failed(code);
  gnutls_datum_t signature{};
  if (int code = gnutls_privkey_sign_data(key.get(), GNUTLS_DIG_SHA256, 0, &signed_text, &signature))
    return failed(code);
  std::string result(reinterpret_cast<char*>(signature.data), signature.size);
  gnutls_free(signature.data);
  return result;
}

std::string to_hex(std::span<const uint8_t> bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (uint8_t byte : bytes) (text += kDigits[byte >> 4]) += kDigits[byte & 15];
  return text;
}

std::string to_base64(std::span<const uint8_t> bytes, bool for_urls) {
  std::string digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
  digits += for_urls ? "-_" : "+/";
  std::string text;
  for (size_t i = 0; i < bytes.size(); i += 3) {
    size_t count = std::min<size_t>(bytes.size() - i, 3);
    uint32_t group = bytes[i] << 16 | (count > 1 ? bytes[i + 1] << 8 : 0) | (count > 2 ? bytes[i + 2] : 0);
    for (size_t digit = 0; digit < 4; ++digit)
      if (digit <= count)
        text += digits[group >> (18 - 6 * digit) & 63];
      else if (!for_urls)
        text += '=';
  }
  return text;
}

Result<std::string> from_base64(std::string_view text) {
  auto encoded = datum(text);
  gnutls_datum_t decoded{};
  if (gnutls_base64_decode2(&encoded, &decoded) != 0) return fail(kBadSetting, "a value is not in Base64");
  std::string result(reinterpret_cast<char*>(decoded.data), decoded.size);
  gnutls_free(decoded.data);
  return result;
}

}  // namespace tamber::platform
