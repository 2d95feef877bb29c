/** A paste of this many lines or more asks first. */
export const PASTE_WARN_LINES = 2
/** A paste of this many UTF-8 bytes or more asks first. */
export const PASTE_WARN_BYTES = 5 * 1024
