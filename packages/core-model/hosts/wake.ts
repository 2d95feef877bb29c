/** The broadcast address of the local network. */
export const WAKE_DEFAULT_ADDRESS = '255.255.255.255'
export const WAKE_DEFAULT_PORT = 9
export const WAKE_WAIT_DEFAULT_SEC = 60
export const WAKE_WAIT_MIN_SEC = 5
export const WAKE_WAIT_MAX_SEC = 600

/** Six pairs with the same separator, three groups of four, or twelve digits without separators. */
export const MAC_RE =
  /^(?:[0-9a-f]{2}([:-])(?:[0-9a-f]{2}\1){4}[0-9a-f]{2}|[0-9a-f]{4}(?:\.[0-9a-f]{4}){2}|[0-9a-f]{12})$/i
