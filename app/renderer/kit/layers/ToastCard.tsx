/*
 * Renders one toast and decides when it goes: after a time, by a swipe to the right, or with one
 * of its buttons. All of these end in the store's `remove`, but only a swipe or a button also
 * calls back to whoever showed the toast. The pointer and the focus hold the timer, while
 * questions and busy toasts have none.
 */
import { type PointerEvent, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../controls/Button.tsx'
import { cn } from '../cn.ts'
import { SeverityIcon } from '../display/SeverityIcon.tsx'
import { Spinner } from '../icons.tsx'
import { AnswerKey, DismissKey } from './AnswerKey.tsx'
import { keepFocus } from './focus.ts'
import { type Toast, type ToastVariant, useToastStore } from './toast.ts'

const SHOWN_MS = 5000
const SHOWN_WITH_ACTION_MS = 10_000
/**
 * A swipe has to go further than this: let go at 50, the card returns to its place, at 51 it is
 * dismissed.
 */
const SWIPE_AWAY_PX = 50

const BORDER: Record<ToastVariant, string> = {
  info: 'border-control',
  busy: 'border-control',
  success: 'border-success',
  warning: 'border-warning',
  error: 'border-danger',
  question: 'border-primary',
}

/** Not the Radix toast, which takes Escape from an open dialog and F8 from a terminal. */
export function ToastCard({ toast: { id, title, description, variant, count, action, onDismiss } }: { toast: Toast }) {
  const { t } = useTranslation()
  const remove = useToastStore((store) => store.remove)
  const [isPointedAt, setPointedAt] = useState(false)
  const [hasFocus, setFocus] = useState(false)
  const [swipe, setSwipe] = useState<{ from: number; by: number }>()
  const isQuestion = variant === 'question'
  const stays = isQuestion || variant === 'busy'
  // A question without `onDismiss` cannot be swiped away, because nobody would hear that it was
  // left unanswered.
  const canDismiss = !isQuestion || onDismiss !== undefined

  // Pointing at the toast or focusing it clears the timer, and leaving it starts the full time
  // again, not the rest: left after 4 seconds, a plain toast still shows for another 5.
  useEffect(() => {
    if (isPointedAt || hasFocus || stays) return
    const timer = setTimeout(() => remove(id), action ? SHOWN_WITH_ACTION_MS : SHOWN_MS)
    return () => clearTimeout(timer)
  }, [id, stays, action, remove, isPointedAt, hasFocus])

  function startSwipe(event: PointerEvent) {
    // A press on a button must stay a click, which the pointer capture below would redirect to the
    // card.
    if (!canDismiss || event.button !== 0 || (event.target as Element).closest('button')) return
    // Moves then reach the card even when the pointer is outside it, and letting go ends the
    // capture, which is where the swipe is decided.
    event.currentTarget.setPointerCapture(event.pointerId)
    setSwipe({ from: event.clientX, by: 0 })
  }

  function dismiss() {
    // Removed first, so that the callback already finds the store without this toast, as in
    // `select`.
    remove(id)
    onDismiss?.()
  }

  function select() {
    remove(id)
    action?.onSelect()
  }

  return (
    <div
      role={variant === 'error' || isQuestion ? 'alert' : 'status'}
      data-toast={variant}
      className={cn(
        'pointer-events-auto flex touch-none flex-wrap items-center gap-2 rounded-lg border bg-raised px-3 py-2.5 shadow-floating',
        'transition-opacity starting:opacity-0',
        BORDER[variant],
      )}
      style={swipe && { translate: swipe.by }}
      onPointerLeave={() => setPointedAt(false)}
      onFocus={() => setFocus(true)}
      onBlur={() => setFocus(false)}
      onPointerDown={startSwipe}
      onMouseDown={keepFocus}
      onPointerMove={({ clientX }) => {
        // Only a moving pointer keeps the toast open, not one that happens to rest where it appeared.
        setPointedAt(true)
        // Only to the right: begun at 200, a pointer at 260 shifts the card by 60, one at 180
        // leaves it at 0.
        if (swipe) setSwipe({ ...swipe, by: Math.max(0, clientX - swipe.from) })
      }}
      onLostPointerCapture={() => (swipe && swipe.by > SWIPE_AWAY_PX ? dismiss() : setSwipe(undefined))}
    >
      {variant === 'busy' ? (
        <Spinner className="mt-0.5 self-start text-muted" />
      ) : (
        <SeverityIcon severity={isQuestion ? 'info' : variant} className="mt-0.5 self-start" />
      )}
      <div className={cn('min-w-0 flex-1 wrap-anywhere', isQuestion ? 'basis-56' : 'basis-36')}>
        <p className="font-semibold">
          {title}
          {count > 1 && (
            <span className="ml-1.5 rounded-full bg-pressed px-1.5 py-px text-xs text-muted tabular-nums">
              ×{count}
            </span>
          )}
        </p>
        {description && <p className="mt-0.5 text-sm text-muted">{description}</p>}
      </div>
      {action && (
        <Button variant="text" size="sm" className="-my-1 -mr-1.5 ml-auto text-primary" onClick={select}>
          {action.label}
          {isQuestion && <AnswerKey isOnButton onPress={select} onDismiss={onDismiss && dismiss} />}
        </Button>
      )}
      {onDismiss && (
        <Button variant="text" size="sm" className="-my-1 -mr-1.5 ml-auto" onClick={dismiss}>
          {t('prompt.dismiss')}
          <DismissKey />
        </Button>
      )}
    </div>
  )
}
