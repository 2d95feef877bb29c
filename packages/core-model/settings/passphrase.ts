export const MIN_PASSPHRASE_LEN = 8

/** A passphrase also seals the secrets file, which whoever copies it can guess at without any back-off. */
export const isValidNewPassphrase = (text: string): boolean => text.length >= MIN_PASSPHRASE_LEN && !/^\d+$/.test(text)
