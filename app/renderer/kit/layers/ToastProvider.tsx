import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { cn } from '../cn.ts'
import { useToastStore } from './toast.ts'
import { ToastCard } from './ToastCard.tsx'

/** In a low window, toasts would cover the buttons of a dialog, so they move to the top. */
const CLEAR_OF_DIALOG = '[@media(height<50rem)]:top-12 [@media(height<50rem)]:bottom-auto'

/** Many questions would cover the buttons of a screen. In a reversed column, the newest show, and the others by scrolling. */
const CLEAR_OF_SCREEN = 'max-h-1/2 overflow-y-auto'

export function ToastProvider({ children }: { children?: ReactNode }) {
  return (
    <>
      {children}
      {createPortal(<ToastArea />, document.body)}
    </>
  )
}

function ToastArea() {
  const toasts = useToastStore((store) => store.toasts)
  const insets = useToastStore((store) => store.rightInsets)
  const hasDialog = useToastStore((store) => store.dialogCount > 0)
  return (
    <div
      aria-live="polite"
      className={cn(
        'pointer-events-none fixed bottom-4 z-toast flex w-80 flex-col-reverse',
        toasts.length > 3 && CLEAR_OF_SCREEN,
        hasDialog && CLEAR_OF_DIALOG,
      )}
      style={{ right: insets.length > 0 ? `min(max(${insets.join(', ')}), 100vw - 21rem)` : '1rem' }}
    >
      <div className="flex flex-col gap-2">
        {toasts.map((toast) => (
          // The count in the key makes a repeated toast restart its timer and be announced again.
          <ToastCard key={`${toast.id}:${toast.count}`} toast={toast} />
        ))}
      </div>
    </div>
  )
}
