// A software security key that OpenSSH loads in place of its own driver. The PIN is 1234. Its keys are contained in
// their handles, and one more is stored on it. A touch never comes for the application "ssh:untouched".
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

enum { PRESENCE = 0x01, VERIFICATION = 0x04, ED25519 = 1, EVP_ED25519 = 1087 };
enum { UNSUPPORTED = -2, PIN_REQUIRED = -3 };

struct enrolled {
  uint8_t flags;
  uint8_t *public_key;
  size_t public_key_length;
  uint8_t *handle;
  size_t handle_length;
  uint8_t *signature;
  size_t signature_length;
  uint8_t *certificate;
  size_t certificate_length;
  uint8_t *data;
  size_t data_length;
};

struct signature {
  uint8_t flags;
  uint32_t counter;
  uint8_t *r;
  size_t r_length;
  uint8_t *s;
  size_t s_length;
};

struct resident {
  uint32_t algorithm;
  size_t slot;
  char *application;
  struct enrolled key;
  uint8_t flags;
  uint8_t *user;
  size_t user_length;
};

// Declared here, so that the headers of libcrypto need not be installed.
extern void *EVP_PKEY_new_raw_private_key(int, void *, const uint8_t *, size_t);
extern int EVP_PKEY_get_raw_public_key(void *, uint8_t *, size_t *);
extern void *EVP_MD_CTX_new(void);
extern int EVP_DigestSignInit(void *, void *, void *, void *, void *);
extern int EVP_DigestSign(void *, uint8_t *, size_t *, const uint8_t *, size_t);
extern uint8_t *SHA256(const uint8_t *, size_t, uint8_t *);
extern int RAND_bytes(uint8_t *, int);

static uint8_t *copy(const void *from, size_t length) { return memcpy(malloc(length), from, length); }

static int is_pin(const char *pin) { return pin && strcmp(pin, "1234") == 0; }

static void make_key(struct enrolled *key, const uint8_t *seed, uint8_t flags) {
  uint8_t public_key[32];
  size_t length = 32;
  EVP_PKEY_get_raw_public_key(EVP_PKEY_new_raw_private_key(EVP_ED25519, NULL, seed, 32), public_key, &length);
  key->flags = flags;
  key->public_key = copy(public_key, key->public_key_length = 32);
  key->handle = copy(seed, key->handle_length = 32);
  key->signature = copy("", key->signature_length = 1);
}

uint32_t sk_api_version(void) { return 0x000a0000; }

int sk_enroll(uint32_t algorithm, const uint8_t *challenge, size_t challenge_length, const char *application,
              uint8_t flags, const char *pin, void **options, struct enrolled **result) {
  uint8_t seed[32];
  if (algorithm != ED25519) return UNSUPPORTED;
  if (strcmp(application, "ssh:untouched") == 0) sleep(60);
  if ((flags & VERIFICATION) && !is_pin(pin)) return PIN_REQUIRED;
  RAND_bytes(seed, 32);
  *result = calloc(1, sizeof **result);
  make_key(*result, seed, flags);
  return 0;
}

int sk_sign(uint32_t algorithm, const uint8_t *data, size_t length, const char *application, const uint8_t *handle,
            size_t handle_length, uint8_t flags, const char *pin, void **options, struct signature **result) {
  // Hash of the application, flags, counter, hash of the data.
  uint8_t message[32 + 1 + 4 + 32] = {0}, signature[64];
  size_t signature_length = 64;
  void *context = EVP_MD_CTX_new();
  if ((flags & VERIFICATION) && !is_pin(pin)) return PIN_REQUIRED;
  SHA256((const uint8_t *)application, strlen(application), message);
  message[32] = flags;
  message[36] = 7;
  SHA256(data, length, message + 37);
  EVP_DigestSignInit(context, NULL, NULL, NULL, EVP_PKEY_new_raw_private_key(EVP_ED25519, NULL, handle, 32));
  EVP_DigestSign(context, signature, &signature_length, message, sizeof message);
  *result = calloc(1, sizeof **result);
  (*result)->flags = flags;
  (*result)->counter = 7;
  (*result)->r = copy(signature, (*result)->r_length = 64);
  return 0;
}

int sk_load_resident_keys(const char *pin, void **options, struct resident ***result, size_t *count) {
  uint8_t seed[32] = "stored on the test security key";
  if (!is_pin(pin)) return PIN_REQUIRED;
  *count = 1;
  *result = calloc(1, sizeof **result);
  **result = calloc(1, sizeof ***result);
  (**result)->algorithm = ED25519;
  (**result)->application = strdup("ssh:stored");
  (**result)->flags = PRESENCE;
  make_key(&(**result)->key, seed, PRESENCE);
  return 0;
}
