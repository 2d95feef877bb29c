import { contrastRatio, ensureContrast, mix, relativeLuminance } from '#core-model/appearance/colours'
import { normalizeHex } from '../../theme/colour.ts'
import { type ColorField, type ThemeDraft, inheritedColor } from '../../theme/theme-colours.ts'

/** The meaning of a piece of text, which decides its colour. */
export type Role = keyof ReturnType<typeof roleColors>

/** The minimum contrast of a highlight, even where the terminal's own text may have less. */
const FLOOR_CONTRAST = 2.2
const DIM_MIX = 0.42
const STRONG_MIX = 0.35

/** The colour of a field, or its default if an edited theme lacks it. */
export const themeColor = (theme: ThemeDraft, field: ColorField): string =>
  normalizeHex(theme[field] ?? '') ?? inheritedColor(field, {})

/** All colours are derived from the theme, so that highlights fit into it. */
export function roleColors(theme: ThemeDraft, minContrast = 1) {
  const foreground = themeColor(theme, 'foreground')
  const background = themeColor(theme, 'background')
  const floor = Math.max(minContrast, FLOOR_CONTRAST)
  const lift = (colour: string) => ensureContrast(colour, background, floor)
  /** `soft` is how far the colour is moved towards the foreground. */
  const slot = (field: ColorField, soft = 0) => lift(mix(foreground, themeColor(theme, field), soft))

  const grey = themeColor(theme, 'brightBlack')
  const greyContrast = contrastRatio(grey, background)
  const isGreyDim = greyContrast >= floor && greyContrast < contrastRatio(foreground, background)

  return {
    error: slot('red'),
    warn: slot('yellow'),
    ok: slot('green'),
    info: slot('cyan'),
    link: slot('blue'),
    dir: slot('blue'),
    symlink: slot('cyan'),
    exec: slot('green'),
    device: slot('yellow'),
    address: slot('cyan'),
    number: slot('magenta', 0.6),
    owner: slot('yellow', 0.5),
    string: slot('green', 0.45),
    flag: slot('cyan', 0.45),
    key: slot('blue', 0.45),
    permRead: slot('yellow', 0.5),
    permWrite: slot('red', 0.5),
    permExec: slot('green', 0.5),
    added: slot('green'),
    removed: slot('red'),
    hunk: slot('cyan'),
    dim: lift(isGreyDim ? grey : mix(background, foreground, DIM_MIX)),
    strong: mix(relativeLuminance(background) < 0.5 ? '#ffffff' : '#000000', foreground, STRONG_MIX),
  }
}
