import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { eventToAccelerator, keyCaps, normalizeAccelerator } from '../../commands/accelerators.ts'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { cn } from '../cn.ts'
import { KeyCaps } from '../display/Shortcut.tsx'
import { dialogOpen } from './key-target.ts'

const KEYS = { enter: 'CmdOrCtrl+Shift+Enter', dismiss: 'CmdOrCtrl+Shift+Backspace' }

const keyFor = (what: keyof typeof KEYS): string => normalizeAccelerator(KEYS[what], shortcutPlatform())

interface Waiting {
  /** Where the key is shown. */
  label: Element
  enter: () => void
  dismiss: (() => void) | undefined
}

/**
 * What waits for the keyboard, oldest first, and the one that gets the key. That is the oldest: something that opens just
 * before the key is pressed must not get it.
 */
const useWaiting = create<{ all: Waiting[]; next?: Waiting | undefined }>(() => ({ all: [] }))

interface AnswerKeyProps {
  isOnButton?: boolean
  /** In another pane than the focused one. */
  isOff?: boolean
  onPress: () => void
  /** For what may also be left alone, with another key, which `DismissKey` shows. */
  onDismiss?: (() => void) | undefined
}

/**
 * Shows the key that moves the keyboard into something that has opened by itself, and calls back when it is pressed.
 * Hidden while something else gets the key, or the surrounding `group` has the focus; it keeps its room, so that no
 * button moves while it is pressed. It says what it is for, except on the button that it presses, and leaves a narrow
 * pane to the text beside it.
 */
export function AnswerKey({ isOnButton, isOff = false, onPress, onDismiss }: AnswerKeyProps) {
  const { t } = useTranslation()
  const label = useRef<HTMLSpanElement>(null)
  const enter = useEffectEvent(onPress)
  const dismiss = useEffectEvent(() => onDismiss?.())
  const canDismiss = onDismiss !== undefined
  const [entry, setEntry] = useState<Waiting>()
  const isNext = useWaiting(({ next }) => next !== undefined && next === entry)
  useEffect(() => {
    if (isOff) return
    const added = { label: label.current!, enter: () => enter(), dismiss: canDismiss ? () => dismiss() : undefined }
    setEntry(added)
    change((all) => [...all, added])
    addEventListener('focusin', choose)
    return () => {
      removeEventListener('focusin', choose)
      change((all) => all.filter((other) => other !== added))
    }
  }, [isOff, canDismiss])
  return (
    <span
      ref={label}
      role={isOnButton ? undefined : 'status'}
      className={cn('shrink-0 whitespace-nowrap', !isOnButton && '@max-md:hidden', !isNext && 'invisible')}
    >
      <KeyCaps caps={keyCaps(keyFor('enter'), shortcutPlatform())} />
      {!isOnButton && <span className="ml-1 text-xs text-muted"> {t('answerKey')}</span>}
    </span>
  )
}

/** Shows the key of the toast's `onDismiss`, while the toast gets the keys. */
export function DismissKey() {
  const mark = useRef<HTMLSpanElement>(null)
  const isNext = useWaiting(({ next }) => next?.label.closest('[data-toast]')?.contains(mark.current))
  return (
    <span ref={mark} className={cn('shrink-0 whitespace-nowrap', !isNext && 'invisible')}>
      <KeyCaps caps={keyCaps(keyFor('dismiss'), shortcutPlatform())} />
    </span>
  )
}

export const isAnswerKey = (event: KeyboardEvent): boolean => eventToAccelerator(event) === keyFor('enter')

export function enterWaiting(): void {
  choose()
  useWaiting.getState().next?.enter()
}

/** Returns whether it was the key for that, and something was dismissed. */
export function dismissWaiting(event: KeyboardEvent): boolean {
  if (eventToAccelerator(event) !== keyFor('dismiss')) return false
  choose()
  const dismiss = useWaiting.getState().next?.dismiss
  dismiss?.()
  return dismiss !== undefined
}

function change(edit: (all: Waiting[]) => Waiting[]): void {
  useWaiting.setState(({ all }) => ({ all: edit(all) }))
  choose()
}

function choose(): void {
  const next = useWaiting.getState().all.find(({ label }) => canEnter(label))
  if (next !== useWaiting.getState().next) useWaiting.setState({ next })
}

/** What a dialog covers has to wait for it; only toasts lie above. */
const canEnter = (label: Element): boolean =>
  !label.closest('.group')?.contains(document.activeElement) &&
  (!dialogOpen() || label.closest('[data-toast]') !== null)
