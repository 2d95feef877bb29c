import { type ReactNode, useId } from 'react'
import { HelpText } from '../display/HelpText.tsx'

/** Two related fields, such as a host and its port. `id` is that of their common hint. */
export function FieldRow({ children, hint, id }: { children: ReactNode; hint?: ReactNode; id?: string }) {
  const ownId = useId()
  const hintId = id ?? ownId
  return (
    <div
      role="group"
      aria-describedby={hint ? hintId : undefined}
      className="grid grid-cols-2 grid-rows-[auto_1fr] items-start gap-x-3 *:nth-2:data-noted:row-span-2"
    >
      {children}
      {/* If the second field has a note, the hint stays in the first column, directly below the first field. */}
      {hint && (
        <div className="col-span-2 mt-1.5 [[data-noted]+&]:col-span-1">
          <HelpText id={hintId}>{hint}</HelpText>
        </div>
      )}
    </div>
  )
}
