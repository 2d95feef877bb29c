import { newId } from '#core-model/ids'
import type { CustomTerminalTheme } from '#core-model/settings/settings-records'
import {
  COLOR_FIELDS,
  type ColorField,
  type ThemeDraft,
  isOptionalField,
  isSet,
} from '../../../../theme/theme-colours.ts'
import { type FieldError, validateColor } from '../../../../validation/fields.ts'

/** The limit for a stored theme's name, and for each of its colours. */
export const MAX_TEXT_LENGTH = 64

export type Draft = ThemeDraft & { id: string; name: string }

export const draftFrom = (theme: ThemeDraft, name: string, id = `custom-${newId()}`): Draft => ({
  id,
  name,
  ...coloursOf(theme),
})

/** Undefined while the foreground or the background is missing. */
export function toStored(draft: Draft): CustomTerminalTheme | undefined {
  const { foreground, background, ...others } = coloursOf(draft)
  if (!foreground || !background) return undefined
  return { id: draft.id, name: draft.name.trim(), foreground, background, ...others }
}

export function colourProblem(field: ColorField, draft: Draft): FieldError {
  const text = draft[field] ?? ''
  return text.length > MAX_TEXT_LENGTH ? 'forms:errors.colorInvalid' : validateColor(text, isOptionalField(field))
}

export const differs = (a: Draft, b: Draft): boolean =>
  a.name !== b.name || COLOR_FIELDS.some((field) => a[field] !== b[field])

/** The theme in the editor, as it was opened and as it is now. */
export interface ThemeEdit {
  initial: Draft
  draft: Draft
  isNew: boolean
}

/**
 * An edited theme keeps its position, and whatever else was changed in it meanwhile; a new one is added at the end.
 * Expects a draft without problems.
 */
export function withTheme(themes: CustomTerminalTheme[], { draft, initial }: ThemeEdit): CustomTerminalTheme[] {
  const at = themes.findIndex(({ id }) => id === draft.id)
  const stored = themes[at]
  const merged = { ...draft }
  if (stored)
    for (const name of ['name', ...COLOR_FIELDS] as const)
      if (draft[name] === initial[name]) merged[name] = stored[name]!
  const theme = toStored(merged)
  if (!theme) return themes
  return stored ? themes.with(at, theme) : [...themes, theme]
}

const coloursOf = (theme: ThemeDraft): ThemeDraft =>
  Object.fromEntries(COLOR_FIELDS.filter((field) => isSet(field, theme)).map((field) => [field, theme[field]?.trim()]))
