import { useEffect, useEffectEvent, useRef } from 'react'
import { eventToAccelerator, keyCaps, normalizeAccelerator } from '../../commands/accelerators.ts'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { KeyCaps } from '../display/Shortcut.tsx'
import { dialogOpen } from './key-target.ts'

const answerKey = (): string => normalizeAccelerator('CmdOrCtrl+Shift+Enter', shortcutPlatform())

/** What waits for the keyboard, newest last. */
const waiting: { label: Element; enter: () => void }[] = []

/**
 * Shows the key that moves the keyboard into something that has opened by itself, and calls back when it is pressed.
 * Hidden while the surrounding `group` has the focus.
 */
export function AnswerKey({ onPress }: { onPress: () => void }) {
  const label = useRef<HTMLSpanElement>(null)
  const enter = useEffectEvent(onPress)
  useEffect(() => {
    const entry = { label: label.current!, enter: () => enter() }
    waiting.push(entry)
    return () => void waiting.splice(waiting.indexOf(entry), 1)
  }, [])
  return (
    <span ref={label} className="shrink-0 whitespace-nowrap group-focus-within:invisible">
      <KeyCaps caps={keyCaps(answerKey(), shortcutPlatform())} />
    </span>
  )
}

export const isAnswerKey = (event: KeyboardEvent): boolean => eventToAccelerator(event) === answerKey()

/** What a dialog covers has to wait for it; only toasts lie above. */
export const enterWaiting = (): void =>
  waiting.findLast(({ label }) => !dialogOpen() || label.closest('[data-toast]'))?.enter()
