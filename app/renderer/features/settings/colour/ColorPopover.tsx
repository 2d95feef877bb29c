/*
 * Opens a ColorPicker from a small colour button and holds back its stream of changes. Each change
 * is shown at once and remembered as unsent; releasing the pointer or a key, or opening or closing
 * the popover, sends the latest one.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Popover } from '../../../kit/layers/Popover.tsx'
import { ColorPicker } from './ColorPicker.tsx'

export interface ColorPopoverProps {
  value: string
  /**
   * Called when the pointer or a key is released, not at every move. The new colour stays visible until the promise
   * settles.
   */
  onChange: (hex: string) => Promise<unknown>
  label: string
}

export function ColorPopover({ value, onChange, label }: ColorPopoverProps) {
  const { t } = useTranslation()
  const [picked, setPicked] = useState<string>()
  // A ref, so that commit reads the latest colour without waiting for a render.
  const unsent = useRef<string>(undefined)

  function pick(hex: string) {
    unsent.current = hex
    setPicked(hex)
  }

  async function commit() {
    const hex = unsent.current
    if (hex === undefined) return
    // Cleared before the wait, so that closing the popover during a save does not send the same
    // colour again.
    unsent.current = undefined
    await onChange(hex)
    // If a newer colour was picked during the save, it stays visible.
    setPicked((newest) => (newest === hex ? undefined : newest))
  }

  return (
    <Popover
      className="w-64 p-3"
      onOpenChange={() => void commit()}
      contentProps={{ 'aria-label': label, onPointerUp: () => void commit(), onKeyUp: () => void commit() }}
      trigger={
        <button
          type="button"
          aria-label={t('colorPicker.pick', { label })}
          style={{ backgroundColor: picked ?? value }}
          className="size-5 shrink-0 rounded-sm border border-control outline-offset-2"
        />
      }
    >
      <ColorPicker value={picked ?? value} onChange={pick} label={label} />
    </Popover>
  )
}
