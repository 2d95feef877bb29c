import { Notice } from '../../../kit/display/Notice.tsx'

/** Why a dialog's request failed. It brings itself into view: in a low window it would lie below the fold. */
export function DialogFailure({ message }: { message: string | undefined }) {
  if (!message) return null
  return (
    <div ref={reveal}>
      <Notice tone="warning">{message}</Notice>
    </div>
  )
}

function reveal(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' })
}
