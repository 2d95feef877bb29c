/*
 * Lays out the text side of a form row: a label with an optional help tip beside it, and an
 * optional description underneath. The ids come from the caller and land on the label and
 * description spans, so that a control rendered elsewhere can be named by them.
 */
import type { ReactNode } from 'react'
import type { HelpId } from '#core-model/help/field-help'
import { cn } from '../cn.ts'
import { InfoTip } from '../help/InfoTip.tsx'

export interface RowTextProps {
  label: ReactNode
  description?: ReactNode
  help?: HelpId
  /** Ids for the `aria-labelledby` and `aria-describedby` of the row's control. */
  labelId?: string
  /**
   * No element carries this id while there is no description, so the control should refer to it
   * only when there is one.
   */
  descriptionId?: string
  className?: string
}

export function RowText({ label, description, help, labelId, descriptionId, className }: RowTextProps) {
  return (
    <span className={cn('flex min-w-40 flex-1 flex-col gap-0.5', className)}>
      <span className="flex items-center gap-1.5">
        <span id={labelId} className="min-w-0 wrap-break-word">
          {label}
        </span>
        {help && <InfoTip help={help} label={label} />}
      </span>
      {description && (
        <span id={descriptionId} className="text-sm text-muted">
          {description}
        </span>
      )}
    </span>
  )
}
