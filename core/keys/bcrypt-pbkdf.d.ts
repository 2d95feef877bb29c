declare module 'bcrypt-pbkdf' {
  /** Fills `key`. Returns 0, or -1 if a parameter is out of range. */
  export function pbkdf(
    passphrase: Uint8Array,
    passphraseLength: number,
    salt: Uint8Array,
    saltLength: number,
    key: Uint8Array,
    keyLength: number,
    rounds: number,
  ): number
}
