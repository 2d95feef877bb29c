import { cutText } from '../text/cut-text.ts'

/** Windows treats these names as devices. */
export const RESERVED_FILE_NAME = /^(?:con|prn|aux|nul|(?:com|lpt)\d)(?:\..*)?$/i

/** Removes characters from another device's name that could change how the surrounding text is displayed. */
export function cleanDeviceName(name: string | null | undefined): string {
  const visible = (name ?? '').replace(
    /[\u0000-\u001f\u007f-\u009f\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]/g,
    '',
  )
  return cutText(visible.trim(), 100)
}

/**
 * The name of a host's folder in an archive, valid on every platform. `taken` has the names used so far, in lower case.
 */
export function zipFolderName(label: string, taken: ReadonlySet<string>): string {
  const plain = label
    .trim()
    .replace(/[\\/:*?"<>|\u0000-\u001f\u007f]/g, '_')
    .replace(/^\.+/, '_')
  const base = cutText(plain, 80).replace(/[. ]+$/, '') || 'host'
  const safe = RESERVED_FILE_NAME.test(base) ? `_${base}` : base
  let name = safe
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${safe} (${number})`
  return name
}

/** A team's identifier for single sign-on: 2 to 48 characters. */
export const SSO_ORGANIZATION_RE = /^[a-z0-9][a-z0-9-]{0,46}[a-z0-9]$/
