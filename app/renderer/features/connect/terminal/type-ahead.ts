/**
 * Input typed into a pane whose session is still connecting. Null if a key was lost: the rest is not what the person
 * meant, and none of it may run.
 */
export type TypeAhead = string | null

export const BACKSPACE = '\x7f'
export const NOT_TYPED = new Set(['Tab', 'Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock', 'ContextMenu'])
/** In UTF-16 units. */
const TYPE_AHEAD_MAX = 256

type Key = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey' | 'getModifierState'>

/** What a terminal sends for a character, Enter or Backspace; null for any other key. */
export function typeAheadKey(event: Key, platform: string): string | null {
  const { key, ctrlKey, altKey, metaKey } = event
  if (metaKey) return null
  // Characters such as "~" and "@" need Option on a Mac and AltGr elsewhere, which may be reported as Ctrl+Alt.
  const isThirdLevel = event.getModifierState('AltGraph') || (platform === 'darwin' && altKey && !ctrlKey)
  if (Array.from(key).length === 1) return isThirdLevel || !(ctrlKey || altKey) ? key : null
  if (ctrlKey || altKey) return null
  return key === 'Enter' ? '\r' : key === 'Backspace' ? BACKSPACE : null
}

/** `input` is null for a key that cannot be kept. */
export function keepTypeAhead(kept: TypeAhead, input: string | null): TypeAhead {
  if (kept === null || input === null) return null
  // A shell would already run the line before this one. V8 finds no emoji with `[^\r]$`.
  if (input === BACKSPACE) return kept.replace(/(?!\r).$/su, '')
  const isPlain = input === '\r' || !/\p{Cc}/u.test(input)
  return isPlain && kept.length + input.length <= TYPE_AHEAD_MAX ? kept + input : null
}
