export const MIN_BAUD = 50
export const MAX_BAUD = 4_000_000
