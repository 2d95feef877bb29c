import { useLockState } from '../../state/lock.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { controls } from './focus.ts'
import { isEditable } from './key-target.ts'
import { ACTING_KEYS, hasChosen, loseTyping, noteChoice, noteTyping, PAUSE_MS } from './keyboard.ts'

/** Nobody types on for longer without a look at what they are waiting for. */
const HOLD_MS = 5000
/** What has opened gets the focus by then, if it takes it. */
const FOCUS_MS = 500
const STEP_MS = 5

const EVENTS = ['keydown', 'keypress', 'keyup', 'beforeinput', 'input', 'paste'] as const
const COMPOSING = ['compositionstart', 'compositionupdate', 'compositionend'] as const
const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock']

/** What is opening or closing. The last one stays until what was typed has reached it. */
const waiting = new Set<symbol>()
/** What was typed meanwhile: text, and keys without text. */
const held: (string | KeyboardEvent)[] = []
/** Whether a dead key or an input method has begun a character. */
let isComposing = false
/** For the rest of the task in which a composition has ended. */
let hasJustComposed = false
/** Only while a key is typed again, which this would keep once more. */
let isTyping = false

/**
 * Keeps what is typed from now on. The returned function calls `open`, and types it into what has the focus then. If `open`
 * returns false, nothing has opened, and what was typed for it goes nowhere, nor does what is typed on. With null, the
 * person has decided that all stays as it was.
 */
export function holdKeys(): (open?: (() => unknown) | null) => Promise<void> {
  const before = document.activeElement
  const id = Symbol('hold')
  waiting.add(id)
  const timer = setTimeout(giveUp, HOLD_MS)
  return async (open) => {
    // The browser forgets half a character when the focus moves.
    await until(() => !isComposing, PAUSE_MS)
    let isOpen = false
    try {
      isOpen = open !== null && open?.() !== false
    } finally {
      if (!isOpen) held.length = 0
      if (open === null) noteChoice()
      else if (!isOpen) loseTyping()
      else if (waiting.has(id)) await focusLeaves(before)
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
  const hold = (event: Event) => {
    if (waiting.size === 0 || isTyping || (event instanceof KeyboardEvent && isUrgent(event))) return
    event.stopImmediatePropagation()
    keep(event)
  }
  for (const type of [...EVENTS, ...COMPOSING])
    addEventListener(type, hold, { capture: true, signal: listening.signal })
  addEventListener('focusout', onFocusOut, { capture: true, signal: listening.signal })
  addEventListener('pointerdown', () => (held.length = 0), { capture: true, signal: listening.signal })
  return stopAll(
    () => listening.abort(),
    // A passphrase has to reach its field.
    useLockState.subscribe(({ locked }) => locked && forget()),
  )
}

/** The browser ends a composition just before the focus moves. The next key would begin another character. */
function onFocusOut(): void {
  if (waiting.size > 0 && (isComposing || hasJustComposed)) giveUp()
}

/** Characters are taken from what the browser makes of the keys, since only it can compose them. */
function keep(event: Event): void {
  if (event instanceof KeyboardEvent) keepKey(event)
  else if (event instanceof CompositionEvent) {
    isComposing = event.type !== 'compositionend'
    if (isComposing) return
    keepText(event.data)
    hasJustComposed = true
    queueMicrotask(() => (hasJustComposed = false))
  } else if (event instanceof InputEvent && event.type === 'beforeinput' && event.inputType === 'insertText') {
    event.preventDefault()
    keepText(event.data ?? '')
  } else if (event.type === 'paste') {
    // It cannot be pasted again, and a line without it would be another one.
    event.preventDefault()
    loseTyping({ isMidLine: true })
    forget()
  }
}

function keepKey(event: KeyboardEvent): void {
  const { type, key, repeat, ctrlKey, altKey, metaKey } = event
  const isText = Array.from(key).length === 1 && !(ctrlKey || altKey || metaKey)
  const isHalf = key === 'Dead' || key === 'Process'
  if (type === 'keypress') {
    // An Enter that has opened something is still under way.
    if (isText) keepText(key)
  } else if (type === 'keydown' && !MODIFIERS.includes(key)) {
    isComposing = isHalf
    // The key that has opened something may still be down.
    if ((isText || isHalf) && !(repeat && ACTING_KEYS.includes(key))) return
    if (!repeat) held.push(event)
  }
  event.preventDefault()
}

function keepText(text: string): void {
  isComposing = false
  const last = held.at(-1)
  if (typeof last === 'string') held[held.length - 1] = last + text
  else held.push(text)
}

/** Stops at a key that opens something else that has to load. */
async function typeHeld(): Promise<void> {
  while (waiting.size === 1 && held.length > 0) {
    // Text that is inserted now would end a composition.
    await until(() => !isComposing, PAUSE_MS)
    if (isComposing) return giveUp()
    const focused = document.activeElement ?? document.body
    const next = held.shift()
    if (next === undefined) return
    isTyping = true
    if (typeof next === 'string') typeText(next, focused)
    else press(next, focused)
    isTyping = false
    if (hasChosen() && held.length > 0) await focusLeaves(focused)
    // What a key changes, such as the results of a search, is there for the next one.
    else await new Promise((resolve) => setTimeout(resolve))
  }
}

/** At once, since a search draws its results at every change. */
function typeText(text: string, focused: Element): void {
  noteTyping(focused, { key: text, timeStamp: performance.now() })
  if (isEditable(focused)) document.execCommand('insertText', false, text)
  else
    for (const key of text)
      focused.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
}

/** The browser itself does nothing at an event that a page has made. */
function press(event: KeyboardEvent, focused: Element): void {
  const { key, shiftKey } = event
  if (!focused.dispatchEvent(new KeyboardEvent('keydown', event))) return
  if (key === 'Tab') focusNext(focused, shiftKey ? -1 : 1)
  else if (key === 'Backspace') document.execCommand('delete')
  else if (key === 'Enter' && focused instanceof HTMLInputElement) submitForm(focused.form)
}

function focusNext(focused: Element, step: 1 | -1): void {
  const all = controls(focused.closest<HTMLElement>('[role=dialog]') ?? document.body)
  all[all.indexOf(focused as HTMLElement) + step]?.focus()
}

function submitForm(form: HTMLFormElement | null): void {
  const button = Array.from(form?.elements ?? []).find((element) => element.matches('[type=submit]'))
  if (button instanceof HTMLElement) button.click()
  else form?.requestSubmit()
}

/** What has closed leaves the focus on the page, until something else takes it. */
const focusLeaves = (element: Element | null): Promise<void> =>
  until(() => ![element, document.body].includes(document.activeElement), FOCUS_MS)

async function until(isSo: () => boolean, limitMs: number): Promise<void> {
  for (const end = performance.now() + limitMs; !isSo() && performance.now() < end;)
    await new Promise((resolve) => setTimeout(resolve, STEP_MS))
}

/** A line without this is another one. */
function giveUp(): void {
  if (held.length > 0 || isComposing) loseTyping({ isMidLine: true })
  forget()
}

function forget(): void {
  held.length = 0
  isComposing = false
  waiting.clear()
}
