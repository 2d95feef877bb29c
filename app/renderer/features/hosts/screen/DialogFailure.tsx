import { Notice } from '../../../kit/display/Notice.tsx'

/** The error of a dialog's request. Scrolls itself into view, because it may be out of sight in a low window. */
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
