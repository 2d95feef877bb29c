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
    if (event.nativeEvent.key !== 'Tab' && event.nativeEvent.key !== 'Escape') ignore(event)
  },
  onPointerDownCapture: ignore,
  onClickCapture: ignore,
  onPasteCapture: ignore,
  onDropCapture: ignore,
}

function ignore(event: SyntheticEvent): void {
  // React also passes on the events of a dialog that was opened from the form, such as a question about the saving.
  if (!event.currentTarget.contains(event.target as Element)) return
  event.preventDefault()
  event.stopPropagation()
}
