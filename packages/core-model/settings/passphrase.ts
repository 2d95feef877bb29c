export const MIN_PASSPHRASE_LEN = 8

/** The passphrase also encrypts the secrets file. Somebody who copies that can try passphrases without any delay. */
export const isValidNewPassphrase = (text: string): boolean => text.length >= MIN_PASSPHRASE_LEN && !/^\d+$/.test(text)
