import { create } from 'zustand'
import { messageOf } from '#core-model/errors'

/** A "busy" toast stays until it is removed, and a "question" until it is answered. */
export type ToastVariant = 'info' | 'success' | 'warning' | 'error' | 'busy' | 'question'

export interface ToastInput {
  title: string
  description?: string
  variant?: ToastVariant
  action?: { label: string; onSelect: () => void }
  /** Called when a question is left alone. One without it has to be answered. */
  onDismiss?: () => void
}

export interface Toast extends ToastInput {
  id: number
  variant: ToastVariant
  /** How often it was shown again while visible. */
  count: number
}

interface ToastStore {
  toasts: Toast[]
  /** CSS lengths, one for each open side panel that toasts must not cover. */
  rightInsets: string[]
  /** The number of open dialogs in the middle of the window. */
  dialogCount: number
  remove: (id: number) => void
}

export const useToastStore = create<ToastStore>((set) => ({
  toasts: [],
  rightInsets: [],
  dialogCount: 0,
  remove: (id) => set(({ toasts }) => ({ toasts: toasts.filter((shown) => shown.id !== id) })),
}))

/** For faster work, the toast would only flash. */
const BUSY_AFTER_MS = 500

let lastId = 0

/**
 * Shows a short message and returns its id. If the same one is visible, its count increases, unless either has an
 * action.
 */
export function toast({ variant = 'info', ...input }: ToastInput): number {
  const { toasts } = useToastStore.getState()
  const same = toasts.find(
    (shown) =>
      !input.action &&
      !shown.action &&
      shown.variant === variant &&
      shown.title === input.title &&
      shown.description === input.description,
  )
  const raised = same ? { ...same, count: same.count + 1 } : { ...input, variant, id: ++lastId, count: 1 }
  useToastStore.setState({ toasts: same ? toasts.with(toasts.indexOf(same), raised) : [...toasts, raised] })
  return raised.id
}

/** For work without a dialog or button that shows its progress. `action` may cancel it. */
export async function withBusyToast<Result>(
  title: string,
  work: () => Promise<Result>,
  action?: ToastInput['action'],
): Promise<Result> {
  const busy: Toast = { id: ++lastId, title, variant: 'busy', count: 1, action }
  const timer = setTimeout(() => useToastStore.setState(({ toasts }) => ({ toasts: [...toasts, busy] })), BUSY_AFTER_MS)
  try {
    return await work()
  } finally {
    clearTimeout(timer)
    useToastStore.getState().remove(busy.id)
  }
}

/** Keeps toasts at this distance from the right edge until the returned function is called. */
export function holdToastRightInset(inset: string): () => void {
  let isHeld = true
  useToastStore.setState(({ rightInsets }) => ({ rightInsets: [...rightInsets, inset] }))
  return () => {
    if (!isHeld) return
    isHeld = false
    useToastStore.setState(({ rightInsets }) => ({
      rightInsets: rightInsets.toSpliced(rightInsets.lastIndexOf(inset), 1),
    }))
  }
}

/** Keeps toasts away from the buttons of a centred dialog until the returned function is called. */
export function holdToastsOffDialog(): () => void {
  const count = (by: number) => useToastStore.setState(({ dialogCount }) => ({ dialogCount: dialogCount + by }))
  count(1)
  return () => count(-1)
}

export function reportError(error: unknown): void {
  toast({ title: messageOf(error), variant: 'error' })
}

/** For the `catch` of a failed save: shows a toast, and rethrows the error for the form to show as well. */
export function announceFailure(title: string): (error: unknown) => never {
  return (error) => {
    toast({ title, description: messageOf(error), variant: 'error' })
    throw error
  }
}

/** Returns whether the action succeeded. An error has been shown already. */
export async function attempt(action: () => Promise<unknown>): Promise<boolean> {
  try {
    await action()
    return true
  } catch (error) {
    reportError(error)
    return false
  }
}
