/*
 * Puts a visually hidden password field over the terminal while a screen reader is in use and the
 * program awaits input. Characters go through the field's input event and other keys are replayed
 * on the terminal's own textarea, so both reach the session.
 */
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { useScreenReader } from '../../state/screen-reader.ts'
import { focusTerminal, getController, lineAtCursor } from '../../workspace/runtime/runtimes.ts'
import { usePaneStatus } from '../../workspace/status.ts'

/**
 * Takes the keys for a program that asks for a password. A screen reader says every key that is typed, unless it is typed
 * into a password field.
 */
export function SecretInput({ pane: { paneId }, isFocused }: PaneSlotProps) {
  const isNeeded = useScreenReader()
  const { awaitingInput } = usePaneStatus(paneId)
  return isNeeded && awaitingInput && <SecretField paneId={paneId} isFocused={isFocused} />
}

function SecretField({ paneId, isFocused }: { paneId: string; isFocused: boolean }) {
  const field = useRef<HTMLInputElement>(null)

  useLayoutEffect(() => {
    const element = field.current
    if (isFocused) focusTerminal(paneId)
    // Runs while the field is still in the document, so it can tell whether the field had the
    // focus and hand it back to the terminal.
    return () => {
      if (document.activeElement === element) getController(paneId)?.focus()
    }
  }, [paneId, isFocused])

  function onKeyDown({ nativeEvent }: KeyboardEvent): void {
    const { key, ctrlKey, altKey, metaKey } = nativeEvent
    // "a" has length 1 and is left to the field; "Backspace" or Ctrl+C is replayed instead.
    if (key.length === 1 && !ctrlKey && !altKey && !metaKey) return
    nativeEvent.preventDefault()
    getController(paneId)?.raw.textarea?.dispatchEvent(new globalThis.KeyboardEvent('keydown', nativeEvent))
  }

  return (
    <input
      ref={field}
      type="password"
      autoComplete="off"
      data-takes-keys
      aria-label={lineAtCursor(paneId)}
      onKeyDown={onKeyDown}
      onInput={({ currentTarget }) => {
        // Emptied after each event, so typing "a" and "b" sends "a" and "b", not "a" and "ab".
        getController(paneId)?.raw.input(currentTarget.value)
        currentTarget.value = ''
      }}
      className="sr-only"
    />
  )
}
