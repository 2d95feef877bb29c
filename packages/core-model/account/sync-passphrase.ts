/** In Unicode characters, not UTF-16 code units. */
export const MIN_PASSPHRASE = 12

/** Only for new folders. For an existing one, only its passphrase is valid. */
export const isLongSyncPassphrase = (passphrase: string): boolean => Array.from(passphrase).length >= MIN_PASSPHRASE
