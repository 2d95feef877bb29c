/*
 * A button that shows a shortcut and, once clicked, waits for the next key combination. The key
 * handler is attached only while the recording is on; a complete combination, a second click or
 * the loss of focus turns it off. The recorded key is not stored here but handed to the caller,
 * and the button goes on showing the accelerator it is given.
 */
import { type KeyboardEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../kit/controls/Button.tsx'
import { useFieldControl } from '../kit/controls/field-context.ts'
import { keepsEscape } from '../kit/layers/escape.ts'
import { eventToAccelerator } from './accelerators.ts'
import { Kbd } from './Kbd.tsx'
import { shortcutPlatform } from './shortcuts.ts'

export interface KeyRecorderProps {
  /** Read by screen readers before the key. */
  label: string
  /** Shown while there is no key. */
  placeholder: string
  accelerator: string
  onRecord: (accelerator: string) => void
}

/** Shows a key. Once pressed, it records the next combination, which then triggers no shortcut, menu or dialog. */
export function KeyRecorder({ label, placeholder, accelerator, onRecord }: KeyRecorderProps) {
  const { t } = useTranslation('terminal')
  const [isRecording, setRecording] = useState(false)
  const { 'aria-describedby': describedBy } = useFieldControl({})

  function onKeyDown(event: KeyboardEvent): void {
    event.preventDefault()
    event.stopPropagation()
    const pressed = eventToAccelerator(event.nativeEvent)
    // Holding Ctrl before L is pressed gives no accelerator yet, so the recording goes on.
    if (!pressed) return
    setRecording(false)
    // Escape has ended the recording by now, but is not reported as a key.
    if (event.key !== 'Escape') onRecord(pressed)
  }

  return (
    <Button
      size="sm"
      aria-describedby={describedBy}
      variant={isRecording ? 'primary' : 'secondary'}
      {...(isRecording && { ...keepsEscape, 'data-shortcuts': 'local', onKeyDown })}
      onClick={() => setRecording(!isRecording)}
      onBlur={() => setRecording(false)}
      className="relative min-w-32"
    >
      {!isRecording && <span className="sr-only">{label}:</span>}
      {isRecording ? (
        t('shortcuts.recording')
      ) : accelerator ? (
        <Kbd accelerator={accelerator} platform={shortcutPlatform()} />
      ) : (
        <span className="text-muted">{placeholder}</span>
      )}
    </Button>
  )
}
