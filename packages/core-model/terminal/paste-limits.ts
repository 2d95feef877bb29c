/** A paste with at least this many lines needs confirmation. */
export const PASTE_WARN_LINES = 2
/** A paste with at least this many UTF-8 bytes needs confirmation. */
export const PASTE_WARN_BYTES = 5 * 1024
