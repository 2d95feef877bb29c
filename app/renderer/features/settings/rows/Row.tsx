import type { ReactNode } from 'react'
import type { HelpId } from '#core-model/help/field-help'
import { RowError } from '../../../kit/forms/RowError.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { rowClass } from '../../../kit/styles.ts'

export interface RowProps {
  /** Lets the search find the row, and shows the setting's policy notices and last error below it. */
  settingKey?: string
  label: string
  description?: ReactNode
  help?: HelpId
}

/** A label with a control beside it. A full-width child goes on a line of its own. */
export function Row(props: RowProps & { className?: string; children?: ReactNode }) {
  const { settingKey, className = rowClass, children, ...text } = props
  return (
    <div id={settingKey && `setting-${settingKey}`} className={className} {...(text.help && helpScope)}>
      <RowText {...text} />
      {children}
      <RowError settingKey={settingKey} />
    </div>
  )
}
