/*
 * Renders a settings row in which a click on the text toggles the switch, because both sit in one
 * label. The value is held by the caller and only passes through. One generated id links the
 * parts: the switch has it, and the label and description texts add a suffix to it. Policy notices
 * and errors come from `RowError`, by the setting key.
 */
import { type ReactNode, useId } from 'react'
import type { HelpId } from '#core-model/help/field-help'
import { cn } from '../cn.ts'
import { helpScope } from '../help/help-scope.ts'
import { RowError } from './RowError.tsx'
import { RowText } from './RowText.tsx'
import { rowClass } from '../styles.ts'
import { Switch } from '../controls/Switch.tsx'

export interface SwitchRowProps {
  label: ReactNode
  value: boolean
  onValueChange: (value: boolean) => void
  help?: HelpId
  /**
   * The switch refers to the description only if there is one, as `RowText` renders no element for
   * it otherwise.
   */
  description?: ReactNode
  /** Lets the search find the row, and shows the setting's policy notice and error below it. */
  settingKey?: string
  /**
   * Dims the text and blocks the switch, but leaves the notices below at full strength.
   */
  disabled?: boolean
}

export function SwitchRow({ label, value, onValueChange, help, description, settingKey, disabled }: SwitchRowProps) {
  const id = useId()
  return (
    <div id={settingKey && `setting-${settingKey}`} {...(help && helpScope)}>
      <label htmlFor={id} className={cn(rowClass, 'relative', disabled && 'cursor-not-allowed')}>
        <RowText
          label={label}
          description={description}
          help={help}
          labelId={`${id}-label`}
          descriptionId={`${id}-description`}
          className={cn(disabled && 'opacity-50')}
        />
        <Switch
          id={id}
          checked={value}
          onCheckedChange={onValueChange}
          disabled={disabled}
          aria-labelledby={`${id}-label`}
          aria-describedby={description ? `${id}-description` : undefined}
        />
      </label>
      {/* Outside the label, so that a click on a notice does not toggle the switch. */}
      <div className="-mt-1 flex flex-col gap-1 px-3 pb-2 empty:hidden">
        <RowError settingKey={settingKey} />
      </div>
    </div>
  )
}
