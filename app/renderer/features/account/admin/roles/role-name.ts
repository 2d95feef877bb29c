import { hasUnsafeChars } from '#core-model/text/unsafe-text'

/** In code points. */
export const ROLE_NAME_MAX = 280

/** The normalized name for the signed state, or undefined if it is invalid. */
export function roleName(text: string): string | undefined {
  const name = text.trim().normalize()
  return name === '' || Array.from(name).length > ROLE_NAME_MAX || hasUnsafeChars(name) ? undefined : name
}
