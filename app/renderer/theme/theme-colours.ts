/*
 * Works out which colour each field of a terminal theme shows while the theme is being edited. A
 * draft may leave fields out or hold unfinished text, so effectiveColor takes the draft's own
 * value if it parses and otherwise asks inheritedColor. That function in turn calls effectiveColor
 * for the foreground or background when a field derives from them, so an edit to either carries
 * over to the cursor and selection. The recursion ends there, because foreground and background
 * fall back to constants.
 */
import { THEME_COLOURS } from '#core-model/appearance/colours'
import { mixColors, parseColor } from './colour.ts'

type AnsiField = (typeof THEME_COLOURS)[number]
export type ColorField = (typeof BASE)[number] | (typeof CURSOR)[number] | AnsiField

/** A terminal theme being edited. */
export type ThemeDraft = Partial<Record<ColorField, string>>

const BASE = ['foreground', 'background'] as const
const CURSOR = ['cursor', 'cursorAccent', 'selectionBackground', 'selectionForeground'] as const

/**
 * The two slices depend on the order of THEME_COLOURS: its first eight entries form the normal
 * section and the rest the bright one.
 */
export const COLOR_SECTIONS: readonly { id: 'base' | 'cursor' | 'normal' | 'bright'; fields: readonly ColorField[] }[] =
  [
    { id: 'base', fields: BASE },
    { id: 'cursor', fields: CURSOR },
    { id: 'normal', fields: THEME_COLOURS.slice(0, 8) },
    { id: 'bright', fields: THEME_COLOURS.slice(8) },
  ]
export const COLOR_FIELDS = COLOR_SECTIONS.flatMap(({ fields }) => fields)

const DEFAULT_TERMINAL_FOREGROUND = '#e5e5e5'
const DEFAULT_TERMINAL_BACKGROUND = '#000000'
const DEFAULT_TERMINAL_ANSI: Readonly<Record<AnsiField, string>> = {
  black: '#000000',
  red: '#cd3131',
  green: '#0dbc79',
  yellow: '#e5e510',
  blue: '#2472c8',
  magenta: '#bc3fbc',
  cyan: '#11a8cd',
  white: '#e5e5e5',
  brightBlack: '#666666',
  brightRed: '#f14c4c',
  brightGreen: '#23d18b',
  brightYellow: '#f5f543',
  brightBlue: '#3b8eea',
  brightMagenta: '#d670d6',
  brightCyan: '#29b8db',
  brightWhite: '#ffffff',
}

/** The share of the foreground colour in the default selection background. */
const SELECTION_TINT = 0.3

export const isOptionalField = (field: ColorField): boolean => !BASE.some((required) => required === field)
/**
 * Only the ANSI colours are keys of the default table, so the lookup also justifies narrowing the
 * type to AnsiField.
 */
export const hasUseHint = (field: ColorField): field is AnsiField => field in DEFAULT_TERMINAL_ANSI

/** Whether anything was typed, valid or not. */
export const isSet = (field: ColorField, values: ThemeDraft): boolean => Boolean(values[field]?.trim())

export function effectiveColor(field: ColorField, values: ThemeDraft): string {
  const own = values[field]?.trim() ?? ''
  // Text that does not parse counts as absent, so a half-typed value shows the inherited colour
  // until it is complete.
  return parseColor(own) ? own : inheritedColor(field, values)
}

/** The colour of a field without a valid one of its own. */
export function inheritedColor(field: ColorField, values: ThemeDraft): string {
  switch (field) {
    case 'foreground':
      return DEFAULT_TERMINAL_FOREGROUND
    case 'background':
      return DEFAULT_TERMINAL_BACKGROUND
    case 'cursor':
    case 'selectionForeground':
      return effectiveColor('foreground', values)
    case 'cursorAccent':
      return effectiveColor('background', values)
    case 'selectionBackground': {
      const background = effectiveColor('background', values)
      // If the two colours cannot be mixed, the selection takes the plain background, so the
      // result is still a string.
      return mixColors(background, effectiveColor('foreground', values), SELECTION_TINT) ?? background
    }
    default:
      return DEFAULT_TERMINAL_ANSI[field]
  }
}
