/** Limits for the terminal's background image. Sides and area are in pixels. */
export const BACKGROUND_IMAGE_MAX_BYTES = 8_388_608
export const BACKGROUND_IMAGE_MAX_SIDE = 8192
export const BACKGROUND_IMAGE_MAX_PIXELS = 24_000_000
export const BACKGROUND_OPACITY_MIN = 0.05
export const BACKGROUND_BLUR_MAX = 20
