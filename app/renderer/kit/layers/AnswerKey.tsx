import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { eventToAccelerator, keyCaps, normalizeAccelerator } from '../../commands/accelerators.ts'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { cn } from '../cn.ts'
import { KeyCaps } from '../display/Shortcut.tsx'
import { dialogOpen } from './key-target.ts'

const answerKey = (): string => normalizeAccelerator('CmdOrCtrl+Shift+Enter', shortcutPlatform())

interface Waiting {
  /** Where the key is shown. */
  label: Element
  enter: () => void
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
}

/**
 * Shows the key that moves the keyboard into something that has opened by itself, and calls back when it is pressed.
 * Hidden while something else gets the key, or the surrounding `group` has the focus; it keeps its room, so that no
 * button moves while it is pressed. It says what it is for, except on the button that it presses.
 */
export function AnswerKey({ isOnButton, isOff = false, onPress }: AnswerKeyProps) {
  const { t } = useTranslation()
  const label = useRef<HTMLSpanElement>(null)
  const enter = useEffectEvent(onPress)
  const [entry, setEntry] = useState<Waiting>()
  const isNext = useWaiting(({ next }) => next !== undefined && next === entry)
  useEffect(() => {
    if (isOff) return
    const added = { label: label.current!, enter: () => enter() }
    setEntry(added)
    change((all) => [...all, added])
    addEventListener('focusin', choose)
    return () => {
      removeEventListener('focusin', choose)
      change((all) => all.filter((other) => other !== added))
    }
  }, [isOff])
  return (
    <span ref={label} className={cn('shrink-0 whitespace-nowrap', !isNext && 'invisible')}>
      <KeyCaps caps={keyCaps(answerKey(), shortcutPlatform())} />
      {!isOnButton && <span className="ml-1 text-xs text-muted"> {t('answerKey')}</span>}
    </span>
  )
}

export const isAnswerKey = (event: KeyboardEvent): boolean => eventToAccelerator(event) === answerKey()

export function enterWaiting(): void {
  choose()
  useWaiting.getState().next?.enter()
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
