import type { KeyboardEvent as ReactKeyboardEvent } from 'react'
import { create } from 'zustand'
import { commandLetter } from '../../commands/accelerators.ts'
import { useLockState } from '../../state/lock.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { isEditable } from './key-target.ts'

// Who has the keyboard. People type without looking, and while they type, things open by themselves: a question, the
// end of a session, a tab that another program asked for. None of them may take a key of the typed line:
//
// - A question is an `UnaskedDialog`, and a request from outside goes through `offer`. Both wait in a corner while
//   somebody types. Each shows an `AnswerKey`, which moves the keyboard into it.
// - What covers the very place that was typed into gives the focus to its container, never to a button, and drops the
//   rest of the line, which `isMidLine` recognizes.
// - What a person opens or closes takes a moment. `holdKeys` keeps what they type meanwhile for what comes next.
// - A line that has lost its beginning is never run by its end: see `loseTyping`.

/** Longer than the gaps between the keys of a line that is typed without a pause. */
export const PAUSE_MS = 1000

const TYPED_KEYS = ['Enter', 'Backspace', 'Tab', 'Dead', 'Process']
/** Keys that move the cursor of a line or the highlight of a list, where the next key may be a letter or Enter. */
const MOVING_KEYS = /^(Arrow\w+|Home|End|Page\w+|Delete)$/
/** A character, or a part of one. */
const WORD_KEY = /^(\S|Dead|Process)$/u
/** Keys that press a button, or open or delete an entry. */
const ACTING_KEYS = ['Enter', ' ', 'Delete', 'Backspace']

/** With Ctrl, these keys end a line like Enter, or erase it. */
const LINE_ENDS = ['c', 'd', 'u']

/** The root of the lock screen. */
const LOCK = '[data-lock-root]'
/** A terminal with what covers it. */
const TERMINAL = '[data-terminal-surface]'

interface Lost {
  isMidLine: boolean
  /** To a question. */
  isAnswer: boolean
  at: number
  /** Where it is known that something was lost. */
  paneId?: string
}

/** The latest keys typed in one place without a pause. */
let line: { place: Element; from: number; to: number; key: string } | undefined
/** In wall-clock time; 0 after the person has chosen something new to type into. */
let typedAt = 0
/** What is still typed for something that is not there. */
let lost: Lost | undefined
/** Whether the latest input was a key press, and not a click. */
let isKeyLatest = false

/** The pane whose terminal does not get what is typed. */
export const useLostTyping = create<{ paneId?: string | undefined }>(() => ({}))

/** Follows what is typed until the returned function is called, and drops what would act where it was not meant to. */
export function followKeys(): () => void {
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  let pressed: EventTarget | null = null
  let unlockedAt = -Infinity
  function onKeyDown(event: KeyboardEvent): void {
    const { key, target, repeat, timeStamp } = event
    isKeyLatest = true
    if (!repeat) pressed = target
    // The first press may have opened or closed something, so that the next would reach another one.
    else if (ACTING_KEYS.includes(key) && (target !== pressed || !isTypedInto(event))) return drop(event)
    // Unlocking takes a moment. An Enter that is pressed again meanwhile must not run what was left at a prompt.
    if (key === 'Enter' && hasChosen() && timeStamp - unlockedAt < PAUSE_MS) {
      unlockedAt = timeStamp
      drop(event)
    } else if (isLost(event) || isInWord(event)) drop(event)
    else if (isPartOfLine(event) && target instanceof Element) {
      // Enter in a field submits it, and what follows is meant for whatever that opens.
      if (key === 'Enter' && target instanceof HTMLInputElement) noteChoice()
      else noteTyping(target, event)
    }
  }
  function onText(event: Event): void {
    const isComposed = event instanceof CompositionEvent
    if ((isComposed && event.data === '') || !isLost(event)) return
    drop(event)
    // Whoever shows what is being composed has to hear that it has ended.
    if (isComposed) event.target?.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }))
  }
  function drop(event: Event): void {
    event.preventDefault()
    event.stopPropagation()
  }
  function onPointerDown(): void {
    isKeyLatest = false
    unlockedAt = -Infinity
    forgetLost()
  }
  addEventListener('keydown', onKeyDown, options)
  // An input method changes the text whatever becomes of the key.
  for (const type of ['compositionend', 'paste'] as const) addEventListener(type, onText, options)
  addEventListener('pointerdown', onPointerDown, options)
  addEventListener('click', noteChoice, options)
  return stopAll(
    () => listening.abort(),
    useLockState.subscribe(({ locked }, before) => {
      if (before.locked && !locked) unlockedAt = performance.now()
    }),
  )
}

/** Somebody types in this place. */
export function noteTyping(target: Element, { key, timeStamp: to }: Pick<KeyboardEvent, 'key' | 'timeStamp'>): void {
  if (!MOVING_KEYS.test(key)) typedAt = Date.now()
  const place = placeOf(target)
  line = { place, from: line?.place === place && to - line.to < PAUSE_MS ? line.from : to, to, key }
}

/** What is typed after a click, a shortcut or a submitted field is meant for what that has led to. */
export function noteChoice(): void {
  typedAt = 0
  line = undefined
  forgetLost()
}

/** Whether nothing has been typed since the last choice. */
export const hasChosen = (): boolean => line === undefined

/**
 * What is typed on was meant for something that has not opened, or is gone. It goes nowhere until the person has ended the
 * line, if one is begun, and has paused.
 */
export function loseTyping({ isMidLine = false, isAnswer = false, paneId }: Partial<Lost> = {}): void {
  lost = { isMidLine, isAnswer, at: performance.now() }
  if (paneId) useLostTyping.setState({ paneId })
}

/** Called when a question is withdrawn, with the id of its form: the same password may have been typed elsewhere. */
export function noteQuestionGone(formId: string): void {
  const field = document.activeElement
  if (field instanceof HTMLInputElement && field.form?.id === formId)
    loseTyping({ isMidLine: field.value !== '', isAnswer: true })
}

function forgetLost(): void {
  if (lost) useLostTyping.setState({ paneId: undefined })
  lost = undefined
}

/** A password may be pasted long after its question has gone: it was fetched elsewhere meanwhile. */
function isLost(event: Event): boolean {
  const { type, target, timeStamp } = event
  const isKey = event instanceof KeyboardEvent
  const isEnd = isKey && endsLine(event)
  if (!lost || (isKey && !isEnd && !isPartOfLine(event))) return false
  if (!lost.isMidLine && timeStamp - lost.at > PAUSE_MS && !(type === 'paste' && lost.isAnswer)) {
    forgetLost()
    return false
  }
  const terminal = target instanceof Element && target.closest<HTMLElement>(TERMINAL)
  if (terminal) useLostTyping.setState({ paneId: terminal.dataset['terminalSurface'] })
  // What follows an answer is a new line.
  if (lost.isAnswer && isEnd) noteChoice()
  else lost = { ...lost, isMidLine: !isEnd, at: timeStamp }
  return true
}

/** Whether anything was typed after this time without a new choice, however long ago. */
export const isTypedSince = (time: number): boolean => typedAt > time

/** Whether somebody is typing in this place without a pause since before that time. */
export const isMidLine = (element: Element, time = performance.now()): boolean =>
  line?.place === placeOf(element) && line.from < time && performance.now() - line.to < PAUSE_MS

/** Whoever types a word at a button has not seen yet that a question has opened. What ends the word must not answer. */
const isInWord = ({ key, target, timeStamp }: KeyboardEvent): boolean =>
  target instanceof HTMLButtonElement &&
  !isEditable(target) &&
  ['Enter', ' ', 'Tab'].includes(key) &&
  isMidLine(target, timeStamp) &&
  WORD_KEY.test(line!.key)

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

function endsLine(event: KeyboardEvent): boolean {
  const letter = event.ctrlKey && !event.shiftKey && commandLetter(event)
  return event.key === 'Enter' || (letter !== false && letter !== undefined && LINE_ENDS.includes(letter))
}
