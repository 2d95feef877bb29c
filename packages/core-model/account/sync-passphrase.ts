/** In whole characters: one outside the basic plane counts once. */
export const MIN_PASSPHRASE = 12

/** Only for a new folder. Of one that exists, its key decides. */
export const isLongSyncPassphrase = (passphrase: string): boolean => Array.from(passphrase).length >= MIN_PASSPHRASE
