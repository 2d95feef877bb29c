import { useLockState } from '../../state/lock.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { hasChosen, loseTyping, noteChoice, PAUSE_MS } from './keyboard.ts'
import { focusedTerminal } from './lost-focus.ts'
import { pressKey, typeText } from './type-again.ts'

/** Nobody types on for longer without a look at what they are waiting for. */
const HOLD_MS = 5000
/** What has opened gets the focus by then, if it takes it. */
const FOCUS_MS = 500
/** Until then, the browser may forget a character that was begun when the focus moved. */
const SETTLE_MS = 150
const STEP_MS = 5

const KEYS = ['keydown', 'keypress', 'keyup'] as const
const TEXTS = ['beforeinput', 'input', 'paste', 'compositionstart', 'compositionupdate', 'compositionend'] as const
/** The keys of a character that is not complete. */
const HALVES = ['Dead', 'Process']
const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock']

/** What is opening or closing. The last one stays until what was typed has reached it. */
const waiting = new Set<symbol>()
/** What was typed meanwhile: text, and keys without text. */
const held: (string | KeyboardEvent)[] = []
/** When a dead key or an input method has begun a character, until that is complete. */
let begunAt: number | undefined
/** What the latest key types without the one before it. */
let plainKey = ''
let focusMovedAt = -Infinity
/** Whether a key is pressed whose text comes with the next event. Without both, a terminal types nothing. */
let isTextComing = false
/** Only while a key is typed again, which this would keep once more. */
let isTyping = false

/**
 * Keeps what is typed from now on. The returned function calls `open` with the text, and types it into what has the
 * focus then. If `open` returns false, nothing has opened, and what was typed for it goes nowhere, nor does what is
 * typed on. With null, the person has decided that all stays as it was.
 */
export function holdKeys(): (open?: ((typed: string) => unknown) | null) => Promise<void> {
  const before = document.activeElement
  const id = Symbol('hold')
  waiting.add(id)
  const timer = setTimeout(giveUp, HOLD_MS)
  return async (open) => {
    // The browser forgets half a character when the focus moves.
    await until(() => begunAt === undefined, PAUSE_MS)
    let isOpen = false
    try {
      isOpen = open !== null && open?.(held.filter((part) => typeof part === 'string').join('')) !== false
    } finally {
      if (!isOpen) held.length = 0
      if (open === null) noteChoice()
      else if (!isOpen) loseTyping()
      // After a wrong passphrase, the next one belongs into the same field.
      else if (waiting.has(id) && !useLockState.getState().locked) await focusLeaves(before)
      await typeHeld()
      clearTimeout(timer)
      waiting.delete(id)
    }
  }
}

/** What was typed so far goes nowhere, nor does the rest of its line. */
export function loseHeldKeys(): void {
  if (held.length > 0) loseTyping({ isMidLine: true })
  held.length = 0
}

/** Must be the first to hear of keys. `isUrgent`: the key acts at once. */
export function keepHeldKeys(isUrgent: (event: KeyboardEvent) => boolean = () => false): () => void {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  function hold(event: Event): void {
    if (isTyping) return
    const text = textOf(event)
    const isHalf = isHalfLost(event, text)
    const isHolding = waiting.size > 0 && !(event instanceof KeyboardEvent && isUrgent(event))
    if (!isHolding && !(isHalf && focusedTerminal())) return
    event.stopImmediatePropagation()
    // A paste cannot be repeated, and a line without it would be another one.
    if (isHalf || event.type === 'paste') drop(event)
    else keep(event, text)
  }
  for (const type of [...KEYS, ...TEXTS]) addEventListener(type, hold, options)
  for (const type of ['focusin', 'focusout']) addEventListener(type, () => (focusMovedAt = performance.now()), options)
  addEventListener('pointerdown', () => (held.length = 0), options)
  return stopAll(
    () => listening.abort(),
    forget,
    // A passphrase has to reach its field.
    useLockState.subscribe(({ locked }, before) => locked && !before.locked && forget()),
  )
}

/** The characters that the browser has made of one or several keys: only it can compose them. */
function textOf(event: Event): string | undefined {
  const { type } = event
  if (event instanceof KeyboardEvent) return type === 'keypress' && isText(event) ? event.key : undefined
  // An empty one was cancelled.
  if (event instanceof CompositionEvent) return (type === 'compositionend' && event.data) || undefined
  // Without a key press: by an input method, or from a list of emojis.
  const isInserted = event instanceof InputEvent && type === 'beforeinput' && event.inputType === 'insertText'
  return isInserted ? (event.data ?? '') : undefined
}

/**
 * Follows each character from its first key. If the focus has moved since, the browser has forgotten that one, and the
 * next key types what it does alone: "~/x" would become " /x".
 */
function isHalfLost(event: Event, text: string | undefined): boolean {
  const { type, timeStamp } = event
  if (event instanceof KeyboardEvent && type === 'keydown') {
    plainKey = event.key
    if (HALVES.includes(plainKey)) begunAt ??= timeStamp
    else if (!isText(event) && !MODIFIERS.includes(plainKey)) begunAt = undefined
  }
  if (type === 'compositionstart') begunAt ??= timeStamp
  // Cancelled by the person, unless the focus moves in the same task.
  else if (type === 'compositionend' && !text)
    queueMicrotask(() => (begunAt = focusMovedAt < timeStamp ? undefined : begunAt))
  if (text === undefined) return false
  const isLost = type === 'keypress' && text === plainKey && isForgotten()
  begunAt = undefined
  isTextComing = false
  return isLost
}

const isForgotten = (): boolean => begunAt !== undefined && begunAt < focusMovedAt + SETTLE_MS

function keep(event: Event, text: string | undefined): void {
  const { type, timeStamp } = event
  if (event instanceof CompositionEvent) {
    // The browser also ends one just before the focus moves, in the same task. The next key would begin another one.
    if (text) queueMicrotask(() => (focusMovedAt < timeStamp ? keepText(text) : drop()))
    return
  }
  if (event instanceof KeyboardEvent && type === 'keydown' && !MODIFIERS.includes(event.key)) {
    // Only the key that has opened something can repeat before another one is pressed.
    const isOpener = event.repeat && held.length === 0
    isTextComing = isText(event) && !isOpener
    if (isTextComing || HALVES.includes(event.key)) return
    if (!isOpener) held.push(event)
  }
  event.preventDefault()
  if (text) keepText(text)
}

const isText = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  Array.from(key).length === 1 && !(ctrlKey || altKey || metaKey)

function keepText(text: string): void {
  const last = held.at(-1)
  if (typeof last === 'string') held[held.length - 1] = last + text
  else held.push(text)
}

/** Stops at a key that opens something else that has to load. */
async function typeHeld(): Promise<void> {
  while (waiting.size === 1 && (held.length > 0 || isTextComing || isForgotten())) {
    // Text that is inserted now would end a composition.
    await until(() => !isTextComing && begunAt === undefined && performance.now() > focusMovedAt + SETTLE_MS, PAUSE_MS)
    if (begunAt !== undefined) return drop()
    const focused = document.activeElement ?? document.body
    const next = held.shift()
    if (next === undefined) return
    isTyping = true
    if (typeof next === 'string') typeText(next, focused)
    else pressKey(next, focused)
    isTyping = false
    if (hasChosen() && held.length > 0) await focusLeaves(focused)
    // What a key changes, such as the results of a search, is there for the next one.
    else await new Promise((resolve) => setTimeout(resolve))
  }
}

/** What has closed leaves the focus on the page, until something else takes it. */
const focusLeaves = (element: Element | null): Promise<void> =>
  until(() => ![element, document.body].includes(document.activeElement), FOCUS_MS)

async function until(isSo: () => boolean, limitMs: number): Promise<void> {
  for (const end = performance.now() + limitMs; !isSo() && performance.now() < end;)
    await new Promise((resolve) => setTimeout(resolve, STEP_MS))
}

function giveUp(): void {
  if (held.length > 0 || begunAt !== undefined) drop()
  else forget()
}

/** A line without what was lost is another one. */
function drop(event?: Event): void {
  event?.preventDefault()
  loseTyping({ isMidLine: true })
  forget()
}

function forget(): void {
  held.length = 0
  begunAt = undefined
  isTextComing = false
  waiting.clear()
}
