/*
 * Renders nothing without a message; otherwise a warning whose wrapper React hands to `reveal`
 * when it mounts.
 */
import { Notice } from '../../../kit/display/Notice.tsx'
import { reveal } from '../../../kit/reveal.ts'

/** The error of a dialog's request. */
export function DialogFailure({ message }: { message: string | undefined }) {
  if (!message) return null
  return (
    <div ref={reveal}>
      <Notice tone="warning">{message}</Notice>
    </div>
  )
}
