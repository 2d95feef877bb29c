import type { ComponentProps, SyntheticEvent } from 'react'
import { HeldContext } from '../controls/field-context.ts'

/**
 * The fields of a form. While it is being saved they keep the focus, but nothing changes them: that would be lost when
 * the form closes.
 */
export function Fields({ busy = false, ...props }: ComponentProps<'div'> & { busy?: boolean }) {
  return (
    <HeldContext value={busy}>
      <div {...props} aria-busy={busy || undefined} {...(busy && HELD)} />
    </HeldContext>
  )
}

const HELD = {
  onKeyDownCapture: (event: SyntheticEvent<Element, KeyboardEvent>) => {
    if (event.nativeEvent.key !== 'Tab' && event.nativeEvent.key !== 'Escape') hide(event)
  },
  onPointerDownCapture: hide,
  onMouseDownCapture: hide,
  onClickCapture: ignore,
  onPasteCapture: ignore,
  onDropCapture: ignore,
}

/** No control gets it, but the browser still selects, copies and scrolls. Text fields are read-only meanwhile. */
function hide(event: SyntheticEvent): boolean {
  // React also passes on the events of a dialog that was opened from the form, such as a question about the saving.
  const isOwn = event.currentTarget.contains(event.target as Element)
  if (isOwn) event.stopPropagation()
  return isOwn
}

function ignore(event: SyntheticEvent): void {
  if (hide(event)) event.preventDefault()
}
