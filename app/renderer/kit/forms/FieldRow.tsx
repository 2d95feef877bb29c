import { type ReactNode, useId } from 'react'
import { HelpText } from '../display/HelpText.tsx'

/** Two fields that belong together, such as a host and its port. `id` is that of their shared hint. */
export function FieldRow({ children, hint, id }: { children: ReactNode; hint?: ReactNode; id?: string }) {
  const ownId = useId()
  const hintId = id ?? ownId
  return (
    <div role="group" aria-describedby={hint ? hintId : undefined} className="flex flex-col gap-1.5">
      <div className="grid grid-cols-2 items-start gap-3">{children}</div>
      {hint && <HelpText id={hintId}>{hint}</HelpText>}
    </div>
  )
}
