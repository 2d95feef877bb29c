import type { KeyboardEvent as ReactKeyboardEvent } from 'react'
import { create } from 'zustand'
import { commandLetter } from '../../commands/accelerators.ts'
import { controls } from './focus.ts'
import { toast, useToastStore } from './toast.ts'
import { dialogOpen, isEditable, menuOpen } from './key-target.ts'
import { leaveDialogs } from './leave-dialogs.ts'

// Who has the keyboard. People type without looking, and while they type, things open by themselves: a question, the
// end of a session, a tab that another program asked for. None of them may take a key of the typed line:
//
// - A question is an `UnaskedDialog`, and a request from outside goes through `offer`. Both wait in a corner while
//   somebody types.
// - What covers the very place that was typed into gives the focus to its container, never to a button, and drops the
//   rest of the line, which `isMidLine` recognizes.
// - A question may go while it is being answered, because the same password was typed elsewhere. A terminal that is then
//   in its place does not get the rest, which a shell would show, run and remember. It says so until the line has ended.
//
// Each shows an `AnswerKey`, which moves the keyboard into it.

/** Longer than the gaps between the keys of a line that is typed without a pause. */
const PAUSE_MS = 1000

const TYPED_KEYS = ['Enter', 'Backspace', 'Tab']
/** Keys that move the cursor of a line or the highlight of a list, where the next key may be a letter or Enter. */
const MOVING_KEYS = /^(Arrow\w+|Home|End|Page\w+|Delete)$/
/** Keys that press a button, or open or delete an entry. */
const ACTING_KEYS = ['Enter', ' ', 'Delete', 'Backspace']

/** With Ctrl, these keys end a line like Enter, or erase it. */
const LINE_ENDS = ['c', 'd', 'u']

/** The root of the lock screen. */
const LOCK = '[data-lock-root]'
/** A terminal with what covers it. */
const TERMINAL = '[data-terminal-surface]'

/** The latest keys typed in one place without a pause. */
let line: { place: Element; from: number; to: number } | undefined
/** The focused field of a withdrawn question, until the line that was meant for it has ended. */
let left: { field: HTMLInputElement; isStarted: boolean; at: number } | undefined
/** The last key that was meant for something that has not opened after all. */
let unopenedAt = -Infinity
/** Whether the latest input was a key press, and not a click. */
let isKeyLatest = false
/** In wall-clock time; 0 after the person has chosen something new to type into. */
let typedAt = 0

/** The pane whose terminal does not get the rest of an answer. */
export const useAnswerRest = create<{ paneId?: string | undefined }>(() => ({}))

/** Follows what is typed until the returned function is called, and drops what a held key repeats where it would act. */
export function followKeys(): () => void {
  let pressed: EventTarget | null = null
  let unlockedAt = -Infinity
  function onPointerDown(): void {
    isKeyLatest = false
    forgetLeft()
  }
  function onKeyDown(event: KeyboardEvent): void {
    isKeyLatest = true
    if (!event.repeat) pressed = event.target
    // The first press may have opened or closed something, so that the next would reach another one.
    else if (ACTING_KEYS.includes(event.key) && (event.target !== pressed || !isTypedInto(event))) return drop(event)
    // Unlocking takes a moment. An Enter that is pressed again meanwhile must not run what was left at a prompt.
    if (event.key !== 'Enter') unlockedAt = -Infinity
    else if (isOnLock(event.target)) unlockedAt = event.timeStamp
    else if (event.timeStamp - unlockedAt < PAUSE_MS) return drop(event)
    const letter = event.ctrlKey && !event.shiftKey && commandLetter(event)
    const isEnd = event.key === 'Enter' || (letter && LINE_ENDS.includes(letter))
    const isTyped = isEnd || isPartOfLine(event)
    if (isTyped && isForUnopened(event)) return drop(event)
    if (!isTyped || !isRestOfAnswer(event)) return note(event)
    drop(event)
    if (isEnd) noteChoice()
  }
  function onPaste(event: ClipboardEvent): void {
    if (isRestOfAnswer(event)) drop(event)
  }
  function drop(event: Event): void {
    event.preventDefault()
    event.stopPropagation()
  }
  function note(event: KeyboardEvent): void {
    const { key, target, timeStamp: to } = event
    if (!isPartOfLine(event) || !(target instanceof Element)) return
    // Enter in a field submits it, and what follows is meant for whatever that opens.
    if (key === 'Enter' && target instanceof HTMLInputElement) return noteChoice()
    if (!MOVING_KEYS.test(key)) typedAt = Date.now()
    forgetLeft()
    const place = placeOf(target)
    line = { place, from: line?.place === place && to - line.to < PAUSE_MS ? line.from : to, to }
  }
  addEventListener('keydown', onKeyDown, true)
  addEventListener('pointerdown', onPointerDown, true)
  addEventListener('click', noteChoice, true)
  addEventListener('paste', onPaste, true)
  return () => {
    removeEventListener('keydown', onKeyDown, true)
    removeEventListener('pointerdown', onPointerDown, true)
    removeEventListener('click', noteChoice, true)
    removeEventListener('paste', onPaste, true)
  }
}

/** What is typed after a click, a shortcut or a submitted field is meant for what that has led to. */
export function noteChoice(): void {
  typedAt = 0
  line = undefined
  forgetLeft()
}

/**
 * Called when a question is withdrawn, with the id of its form. What is still typed as its answer then reaches no
 * terminal.
 */
export function noteQuestionGone(formId: string): void {
  const field = document.activeElement
  if (field instanceof HTMLInputElement && field.form?.id === formId)
    left = { field, isStarted: field.value !== '', at: performance.now() }
}

function forgetLeft(): void {
  unopenedAt = -Infinity
  if (left) useAnswerRest.setState({ paneId: undefined })
  left = undefined
}

/** Whether anything was typed after this time without a new choice, however long ago. */
export const isTypedSince = (time: number): boolean => typedAt > time

/** Whether somebody is typing in this place without a pause since before that time. */
export const isMidLine = (element: Element, time = performance.now()): boolean =>
  line?.place === placeOf(element) && line.from < time && performance.now() - line.to < PAUSE_MS

/**
 * For what covers the place that was typed into. In the middle of a typed command, Tab completes a name, and must not
 * lead to a button. Returns whether it was such a key.
 */
export function dropTypedTab(event: ReactKeyboardEvent): boolean {
  const { key, target, currentTarget, timeStamp } = event
  const isTyped = key === 'Tab' && target === currentTarget && isMidLine(currentTarget, timeStamp)
  if (isTyped) event.preventDefault()
  return isTyped
}

/** For what the person has just chosen, also in a menu, which acts only once it has closed. */
export const usesKeyboard = (): boolean => isKeyLatest

/** Whether the code that calls this runs because of a key. */
export const isByKey = (): boolean => globalThis.event instanceof KeyboardEvent

/** For this many frames, something that has loaded, or that a held Enter has opened, may take to get the focus. */
const FOCUS_FRAMES = 30

const MODIFIERS = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock']

/** What was typed while something was loading. */
const held: KeyboardEvent[] = []
/** How much still is. The last one counts until what was typed has reached it. */
let loading = 0
/** Only while an event is sent, which this would keep again. */
let isSending = false

/**
 * Keeps what is typed while something that the person has opened is loading. The returned function types it there, once
 * that has the focus. If nothing opens after all, what is typed goes nowhere until a pause.
 */
export function holdKeys(): (isOpen?: boolean) => Promise<void> {
  const before = document.activeElement
  loading++
  addEventListener('keydown', hold, true)
  return async (isOpen = true) => {
    if (isOpen) await focusLeaves(before)
    else {
      held.length = 0
      unopenedAt = performance.now()
    }
    await typeHeld()
  }
}

/** Whether a key has to wait until earlier ones are typed. Nothing else may take it before. */
export const mustWait = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  !isSending && loading > 0 && !(ctrlKey || altKey || metaKey || MODIFIERS.includes(key))

function hold(event: KeyboardEvent): void {
  const { key, repeat } = event
  if (event.defaultPrevented || !mustWait(event)) return
  // The key that has opened it may still be down.
  if (!(repeat && ACTING_KEYS.includes(key))) held.push(event)
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** Stops at a key that opens something else that has to load. */
async function typeHeld(): Promise<void> {
  while (loading === 1 && held.length > 0) {
    const focused = document.activeElement ?? document.body
    const event = held.shift()!
    isSending = true
    if (focused instanceof HTMLInputElement && isCharacter(event)) {
      // At once, since a search draws its results at every change.
      const end = held.findIndex((next) => !isCharacter(next))
      const rest = held.splice(0, end < 0 ? held.length : end)
      document.execCommand('insertText', false, [event, ...rest].map(({ key }) => key).join(''))
    } else typeAgain(event, focused)
    isSending = false
    if (event.key === 'Enter' && loading === 1 && held.length > 0) await focusLeaves(focused)
    // What a key changes, such as the results of a search, is there for the next one.
    else await new Promise((resolve) => setTimeout(resolve))
  }
  loading--
  if (loading === 0) removeEventListener('keydown', hold, true)
}

/** What has closed leaves the focus on the page, until something else takes it. */
async function focusLeaves(element: Element | null): Promise<void> {
  const places = [element, document.body]
  for (let frame = 0; frame < FOCUS_FRAMES && places.includes(document.activeElement); frame++)
    await new Promise(requestAnimationFrame)
}

/** The browser itself does nothing at an event that a page has made. */
function typeAgain(event: KeyboardEvent, focused: Element): void {
  const { key, shiftKey } = event
  if (!focused.dispatchEvent(new KeyboardEvent('keydown', event))) return
  // A terminal takes no text that is inserted while a key is down.
  focused.dispatchEvent(new KeyboardEvent('keyup', event))
  if (key === 'Tab') focusNext(focused, shiftKey ? -1 : 1)
  else if (key === 'Backspace') document.execCommand('delete')
  else if (key === 'Enter' && focused instanceof HTMLInputElement) submitForm(focused.form)
  else if (isCharacter(event)) document.execCommand('insertText', false, key)
}

const isCharacter = ({ key }: KeyboardEvent): boolean => Array.from(key).length === 1

function focusNext(focused: Element, step: 1 | -1): void {
  const all = controls(focused.closest<HTMLElement>('[role=dialog]') ?? document.body)
  all[all.indexOf(focused as HTMLElement) + step]?.focus()
}

function submitForm(form: HTMLFormElement | null): void {
  const button = Array.from(form?.elements ?? []).find((element) => element.matches('[type=submit]'))
  if (button instanceof HTMLElement) button.click()
  else form?.requestSubmit()
}

/** Whether somebody types or is about to, so that nothing may take the focus by itself. */
export function isKeyboardTaken(): boolean {
  const focused = document.activeElement ?? document.body
  // Nothing is typed into a closed list of choices, nor yet into what has the focus only since it was opened: the
  // terminal of a session that is starting, or the first field of a new window.
  const isField = isEditable(focused) && !focused.matches('button, [data-starting] *')
  return menuOpen() || isMidLine(focused) || isField
}

interface Offer {
  title: string
  /** The label of the button that accepts it. */
  label: string
  accept: () => void
  /** Called if the person leaves it alone. Without it, that is not possible. */
  dismiss?: () => void
}

/** Shows something that waits for the keyboard, until it is accepted or the returned function is called. */
export function offer({ title, label, accept, dismiss }: Offer): () => void {
  const action = { label, onSelect: accept }
  const id = toast({ title, variant: 'question', action, ...(dismiss && { onDismiss: dismiss }) })
  return () => useToastStore.getState().remove(id)
}

/**
 * Shows what was asked for outside this window, or a while ago. If that would close a form or take the keys of somebody
 * who types, it is only offered. `isClicked`: the person has just clicked it, and may have stopped typing for that.
 */
export function acceptUnlessBusy(request: Offer, { isClicked = false } = {}): void {
  const isTaken = isClicked ? isMidLine(document.activeElement ?? document.body) : isKeyboardTaken()
  if (dialogOpen() || (document.hasFocus() && isTaken)) offerUntilAccepted(request)
  else request.accept()
}

/** Stays if the person would rather keep the form that it closes: an import, for example, waits for the answer. */
function offerUntilAccepted(request: Offer): () => void {
  function accept(): void {
    const withdraw = offerUntilAccepted(request)
    leaveDialogs(() => {
      withdraw()
      request.accept()
    })
  }
  return offer({ dismiss() {}, ...request, accept })
}

/** Enter submits the form of a single line. */
const isTypedInto = ({ key, target }: KeyboardEvent): boolean =>
  isEditable(target) && !(key === 'Enter' && target instanceof HTMLInputElement)

/**
 * A pane is one place: when its session ends, the focus moves from the terminal to what covers it. The lock screen covers
 * whatever was typed into.
 */
const placeOf = (element: Element): Element =>
  (element.matches(LOCK) && line?.place) || (element.closest(TERMINAL) ?? element)

const isPartOfLine = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  !(ctrlKey || altKey || metaKey) && (Array.from(key).length === 1 || TYPED_KEYS.includes(key) || MOVING_KEYS.test(key))

/** After a pause, people have seen that nothing has opened. */
function isForUnopened({ timeStamp }: Event): boolean {
  const isSo = timeStamp - unopenedAt < PAUSE_MS
  if (isSo) unopenedAt = timeStamp
  return isSo
}

/**
 * Somebody who has begun an answer goes on with it, however slowly. Otherwise only what comes at once is meant for the
 * question, and the next paste: its text was fetched elsewhere, while the question was gone.
 */
function isRestOfAnswer({ target, type, timeStamp }: Event): boolean {
  const isField = target instanceof HTMLInputElement
  const terminal = !isField && target instanceof Element && target.closest<HTMLElement>(TERMINAL)
  if (!left || left.field.isConnected || !terminal) return false
  left.isStarted ||= type === 'paste' || timeStamp - left.at < PAUSE_MS
  if (left.isStarted) useAnswerRest.setState({ paneId: terminal.dataset['terminalSurface'] })
  return left.isStarted
}

const isOnLock = (target: EventTarget | null): boolean => target instanceof Element && target.closest(LOCK) !== null
