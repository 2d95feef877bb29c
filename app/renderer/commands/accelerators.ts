import { keyName } from './key-names.ts'

export type ShortcutPlatform = 'darwin' | 'win32' | 'linux'

const MODIFIER_ORDER = ['Ctrl', 'Cmd', 'Alt', 'Shift'] as const

const names = (record: Record<string, string>): ReadonlyMap<string, string> => new Map(Object.entries(record))

const MODIFIER_ALIASES = names({
  ctrl: 'Ctrl',
  control: 'Ctrl',
  cmd: 'Cmd',
  command: 'Cmd',
  meta: 'Cmd',
  super: 'Cmd',
  alt: 'Alt',
  option: 'Alt',
  shift: 'Shift',
})

const NAMED_KEYS = 'Escape Enter Space Tab Backspace Delete Up Down Left Right Home End PageUp PageDown'.split(' ')
const KEY_ALIASES = names({
  plus: '+',
  esc: 'Escape',
  return: 'Enter',
  ...Object.fromEntries(NAMED_KEYS.map((key) => [key.toLowerCase(), key])),
})

const CODE_KEYS = names({
  Equal: '=',
  Minus: '-',
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Backquote: '`',
  BracketLeft: '[',
  BracketRight: ']',
  ArrowUp: 'Up',
  ArrowDown: 'Down',
  ArrowLeft: 'Left',
  ArrowRight: 'Right',
  NumpadAdd: '+',
  NumpadSubtract: '-',
})

const MODIFIER_KEYS = new Set(['Control', 'Meta', 'Alt', 'Shift', 'OS'])
const MAC_MODIFIERS = names({ Ctrl: '⌃', Cmd: '⌘', Alt: '⌥', Shift: '⇧' })
const MAC_ARROWS = names({ Left: '←', Right: '→', Up: '↑', Down: '↓' })
const ARIA_KEYS = names({
  Ctrl: 'Control',
  Cmd: 'Meta',
  Up: 'ArrowUp',
  Down: 'ArrowDown',
  Left: 'ArrowLeft',
  Right: 'ArrowRight',
  '+': 'Plus',
})

export const toShortcutPlatform = (platform: string): ShortcutPlatform =>
  platform === 'darwin' || platform === 'win32' ? platform : 'linux'

/** The canonical form for comparing accelerators: "shift+control+w" becomes "Ctrl+Shift+W". */
export function normalizeAccelerator(accelerator: string, platform: string): string {
  const modifiers = new Set<string>()
  let key: string | undefined
  for (const part of partsOf(accelerator)) {
    const lower = part.toLowerCase()
    const isEither = lower === 'cmdorctrl' || lower === 'commandorcontrol'
    const modifier = isEither ? (platform === 'darwin' ? 'Cmd' : 'Ctrl') : MODIFIER_ALIASES.get(lower)
    if (modifier) modifiers.add(modifier)
    else key = KEY_ALIASES.get(lower) ?? upperIfCharacter(part)
  }
  return [...MODIFIER_ORDER.filter((modifier) => modifiers.has(modifier)), ...(key ? [key] : [])].join('+')
}

/** The form shown in menus and hints. */
export function formatAccelerator(accelerator: string, platform: string): string {
  const parts = partsOf(normalizeAccelerator(accelerator, platform))
  return platform === 'darwin'
    ? parts.map((part) => MAC_MODIFIERS.get(part) ?? keyName(part)).join('')
    : parts.map(keyName).join('+')
}

/** The text of each key cap. */
export function keyCaps(accelerator: string, platform: string): string[] {
  const parts = partsOf(accelerator)
  const mac = (part: string) => (platform === 'darwin' ? (MAC_MODIFIERS.get(part) ?? MAC_ARROWS.get(part)) : undefined)
  return parts.map((part) => mac(part) ?? keyName(part))
}

/** The value of `aria-keyshortcuts`. */
export function ariaKeyShortcuts(platform: string, ...accelerators: string[]): string | undefined {
  const spell = (accelerator: string) =>
    partsOf(normalizeAccelerator(accelerator, platform))
      .map((part) => ARIA_KEYS.get(part) ?? part)
      .join('+')
  return accelerators.filter(Boolean).map(spell).join(' ') || undefined
}

/**
 * Undefined for a modifier alone and for a key that types text: one that an input method handles, or one with AltGr,
 * which Windows reports as Ctrl and Alt. Otherwise, the key is what its cap says.
 */
export function eventToAccelerator(event: KeyboardEvent): string | undefined {
  if (isComposing(event) || event.getModifierState('AltGraph') || MODIFIER_KEYS.has(event.key)) return undefined
  const key = keyOnCap(event)
  if (key === 'Dead') return undefined
  // Many keyboards need Shift for a "/", which then belongs to the character.
  const isShifted = event.shiftKey && !ON_EACH_KEYBOARD.includes(event.key)
  const isHeld = { Ctrl: event.ctrlKey, Cmd: event.metaKey, Alt: event.altKey, Shift: isShifted }
  return [...MODIFIER_ORDER.filter((modifier) => isHeld[modifier]), key].join('+')
}

/** These characters are on each keyboard with Latin letters, at different places. */
const ON_EACH_KEYBOARD = ['=', '-', ',', '.', '/']

/**
 * Letters and the characters above count as the keyboard types them. Other keys count by their place, which neither Shift
 * nor a layout without Latin letters changes: the digits of a French keyboard need Shift.
 */
function keyOnCap(event: KeyboardEvent): string {
  const { key, code, shiftKey, altKey } = event
  if (/^[a-z]$/i.test(key)) return key.toUpperCase()
  if (ON_EACH_KEYBOARD.includes(key) && !(altKey && code.startsWith('Digit'))) return key
  // Where "+" has a key of its own, "=" needs Shift.
  if (key === '+' && !shiftKey && code !== 'NumpadAdd') return '='
  const atPlace = keyAtPlace(event)
  const isOtherScript = /^(?!\p{Script=Latin})\p{L}$/u.test(key)
  return ON_EACH_KEYBOARD.includes(atPlace) && !shiftKey && !isOtherScript ? key : atPlace
}

function keyAtPlace({ code, key }: KeyboardEvent): string {
  // On some keyboards a full stop is where others have a letter.
  if (code.startsWith('Key') && /^[!-~]$/.test(key)) return key
  const [, character, functionKey] = /^(?:(?:Key|Digit)([A-Z\d])|(F\d\d?))$/.exec(code) ?? []
  return character ?? functionKey ?? CODE_KEYS.get(code) ?? (key === ' ' ? 'Space' : upperIfCharacter(key))
}

/**
 * The letter that is pressed together with Ctrl or Cmd. A layout without Latin letters has it at the same place as the
 * English one.
 */
export function commandLetter(event: Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey'>): string | undefined {
  if (!event.ctrlKey && !event.metaKey) return undefined
  const { key, code } = event
  return (/^[^ -~]$/.test(key) && code.startsWith('Key') ? code.slice(3) : key).toLowerCase()
}

/** Whether an input method handles the key. The key that begins a composition is recognizable only by its key code. */
export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === 229

/** The plus key is written as "+" alone, or as a second plus at the end. */
export function partsOf(accelerator: string): string[] {
  const parts = accelerator.split('+').filter(Boolean)
  return accelerator === '+' || accelerator.endsWith('++') ? [...parts, '+'] : parts
}

const upperIfCharacter = (key: string): string => (key.length === 1 ? key.toUpperCase() : key)
