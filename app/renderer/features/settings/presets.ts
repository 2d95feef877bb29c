/*
 * Builds the option lists for numeric settings and the text for stored values outside them. Small
 * unit formatters are combined into label formatters, and `preset` pairs these with the values.
 * Each exported preset is a function that takes the translator, so labels are made when it is
 * called and not when the module loads.
 */
import type { TFunction } from 'i18next'

type T = TFunction<'settings'>

export interface Choice<Value> {
  value: Value
  label: string
}

/** Props for a choice row: its common values, and the text for any other stored value. */
interface Preset {
  options: Choice<number>[]
  formatCustom: (value: number) => string
}

type Unit = (t: T, count: number) => string

const minutes: Unit = (t, count) => t('units.minutes', { count })
const seconds: Unit = (t, count) => t('units.seconds', { count })
const days: Unit = (t, count) => t('sftp.unfinishedDaysValue', { count })
const lines: Unit = (t, count) => t('units.lines', { count })
/**
 * The count is in seconds. With a threshold of 120, 60 stays "60 seconds" and 120 becomes 2
 * minutes. Division may leave a fraction, so listed values from the threshold up should be
 * multiples of 60.
 */
const minutesFrom =
  (threshold: number): Unit =>
  (t, count) =>
    count >= threshold ? minutes(t, count / 60) : seconds(t, count)
const zeroIs =
  (key: 'units.off' | 'units.never', unit: Unit): Unit =>
  (t, count) =>
    count === 0 ? t(key) : unit(t, count)

export const AUTO_LOCK_MINUTES = preset([0, 1, 5, 15, 30, 60], minutes, zeroIs('units.off', minutes))
export const UNFINISHED_DAYS = preset([0, 1, 7, 30, 90], days, zeroIs('units.never', days))
export const CLIPBOARD_CLEAR_SECONDS = preset([0, 30, 60, 120], seconds, zeroIs('units.never', minutesFrom(120)))
/**
 * 5000 is labelled "5k", while an unlisted 1500 is written out in full through `lines`.
 */
export const SCROLLBACK_LINES = preset([1000, 5000, 10_000, 50_000, 100_000], lines, (_, count) => `${count / 1000}k`)
export const KEEPALIVE_SECONDS = preset([0, 15, 30, 60, 120, 300], seconds, zeroIs('units.off', minutesFrom(120)))
export const LONG_COMMAND_SECONDS = preset([5, 10, 30, 60, 300, 600], seconds, minutesFrom(60))
export const QUIET_MINUTES = preset([1, 5, 10, 30, 60], minutes, minutes)
export const CONNECT_TIMEOUT_SECONDS = preset([5, 10, 15, 30, 60, 120], seconds, minutesFrom(120))

/**
 * Gives the text for a value without a control, falling back to the custom wording when it is not
 * listed.
 */
export const optionLabel = ({ options, formatCustom }: Preset, value: number): string =>
  options.find((option) => option.value === value)?.label ?? formatCustom(value)

export const APP_THEME_KEY = {
  system: 'appearance.themeSystem',
  light: 'appearance.themeLight',
  dark: 'appearance.themeDark',
} as const

export const CURSOR_KEY = {
  block: 'terminal.cursorBlock',
  underline: 'terminal.cursorUnderline',
  bar: 'terminal.cursorBar',
} as const

export const CONFLICT_KEY = {
  ask: 'sftp.conflictAsk',
  replace: 'sftp.conflictReplace',
  skip: 'sftp.conflictSkip',
  keepBoth: 'sftp.conflictKeepBoth',
} as const

/**
 * Hoisted, so the constants above can call it; the formatters they pass must be defined before
 * them.
 */
function preset(values: number[], smallestUnit: Unit, label: Unit): (t: T) => Preset {
  return (t) => ({
    options: values.map((value) => ({ value, label: label(t, value) })),
    // Uses the smallest unit, so a stored 90 seconds reads as 90 seconds and not as 1.5 minutes.
    formatCustom: (value) => t('custom', { value: smallestUnit(t, value) }),
  })
}
