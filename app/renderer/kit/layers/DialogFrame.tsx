import { Dialog } from 'radix-ui'
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../cn.ts'
import { isEscapeTaken } from './escape.ts'
import { controls, firstField } from './focus.ts'
import { ReturnFocus } from './ReturnFocus.tsx'
import { HelpHintScope } from '../help/HelpHint.tsx'
import { holdToastRightInset, holdToastsOffDialog } from './toast.ts'

export interface DialogFrameProps {
  title: ReactNode
  description?: ReactNode
  children?: ReactNode
  footer?: ReactNode
  /** Whether Escape and a click outside close it. */
  dismissible?: boolean
  placement?: 'center' | 'side'
  /** For a dialog that changes colours behind it, which must not be dimmed. */
  undimmed?: boolean
  size?: keyof typeof DIALOG_WIDTH
  /** Without a field, the dialog itself gets the focus, so that the next key presses no button. */
  startsOnContainer?: boolean
  className?: string
  /** Called once the dialog is gone and has returned the focus. */
  onReturnFocus?: () => void
  onDismiss: () => void
}

const DIALOG_WIDTH = {
  md: 'w-dialog-md',
  lg: 'w-dialog-lg',
  xl: 'w-dialog-xl',
  wide: 'w-dialog-full',
  full: 'h-full w-dialog-full',
}

/** A click on one of these does not count as outside the dialog. */
const NOT_OUTSIDE = '[role=dialog], [data-window-chrome], [data-toast]'

/** The visible part of a dialog, modal while mounted. Screens use `Dialog`. */
export function DialogFrame({
  title,
  description,
  children,
  footer,
  dismissible = true,
  placement = 'center',
  undimmed = false,
  size = 'md',
  startsOnContainer = false,
  className,
  onReturnFocus,
  onDismiss,
}: DialogFrameProps) {
  const content = useRef<HTMLDivElement>(null)
  const wasClicked = useRef(false)
  const isSide = placement === 'side'
  useEffect(() => (isSide ? holdToastRightInset('calc(var(--spacing-panel) + 1rem)') : holdToastsOffDialog()), [isSide])

  // Behind the lock screen the dialog is inert, and nothing typed or clicked there may close it.
  const staysOpen = () => !dismissible || Boolean(content.current?.closest('[inert]'))

  // Another question may open in the same place, again with "Replace" or "Delete" under the pointer.
  function dropRestOfDoubleClick(event: MouseEvent) {
    wasClicked.current ||= event.detail <= 1
    if (wasClicked.current) return
    event.preventDefault()
    event.stopPropagation()
  }

  /** Called unless a control already has the focus. */
  function focusFirst(event: Event) {
    const safe = startsOnContainer ? content.current : content.current?.querySelector<HTMLElement>('[data-takes-keys]')
    const first = firstField(content.current) ?? safe
    if (!first) return
    event.preventDefault()
    first.focus()
    if (first instanceof HTMLInputElement) first.select()
  }

  /** From the dialog itself, Shift+Tab would leave it, and be brought back. */
  function tabBack(event: KeyboardEvent<HTMLElement>) {
    if (event.key !== 'Tab' || !event.shiftKey || event.target !== event.currentTarget) return
    event.preventDefault()
    controls(event.currentTarget).at(-1)?.focus()
  }

  return (
    <Dialog.Root open onOpenChange={() => onDismiss()}>
      <ReturnFocus then={onReturnFocus} />
      <Dialog.Portal>
        <Dialog.Overlay
          data-dims={undimmed ? undefined : ''}
          className={cn(
            'fixed inset-x-0 top-titlebar bottom-0 z-dialog flex',
            !undimmed && 'bg-overlay',
            isSide ? 'justify-end' : 'items-center justify-center p-4',
          )}
        >
          <Dialog.Content
            ref={content}
            {...(description ? {} : { 'aria-describedby': undefined })}
            className={cn(
              'flex max-h-full max-w-full min-w-0 flex-col gap-4 bg-surface p-5 shadow-dialog outline-none',
              isSide ? 'w-panel border-l' : `rounded-xl border low:overflow-y-auto ${DIALOG_WIDTH[size]}`,
              className,
            )}
            onEscapeKeyDown={(event) => {
              if (staysOpen() || isEscapeTaken(event)) event.preventDefault()
            }}
            onInteractOutside={(event) => {
              if (staysOpen() || (event.target as Element).closest(NOT_OUTSIDE)) event.preventDefault()
            }}
            onOpenAutoFocus={focusFirst}
            onClickCapture={dropRestOfDoubleClick}
            onKeyDown={tabBack}
            // Where Tab starts again at the other end, Radix does not scroll.
            onKeyUp={({ key, target }) => key === 'Tab' && (target as Element).scrollIntoView({ block: 'nearest' })}
          >
            <div className="flex flex-col gap-1.5 wrap-anywhere">
              <Dialog.Title className="text-lg font-semibold">{title}</Dialog.Title>
              {description && <Dialog.Description className="text-muted">{description}</Dialog.Description>}
            </div>
            <HelpHintScope>
              {(hint) => (
                <>
                  {children && (
                    <div
                      className={cn(
                        'relative -mx-5 -my-1 flex min-h-0 flex-auto flex-col gap-4 overflow-y-auto px-5 py-1 empty:hidden',
                        // Between title and buttons, a low window has room for hardly a field, so the whole dialog scrolls.
                        // A list of thousands of rows still scrolls by itself.
                        !isSide && 'low:min-h-[calc-size(max-content,min(size,60rem))]',
                      )}
                    >
                      {children}
                    </div>
                  )}
                  {footer && <div className="flex flex-wrap items-center justify-end gap-2 pt-1">{footer}</div>}
                  {hint && <div className="-my-1.5 self-end">{hint}</div>}
                </>
              )}
            </HelpHintScope>
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  )
}
