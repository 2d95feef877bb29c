import { create } from 'zustand'
import { messageOf } from '#core-model/errors'

/** A busy one stays until it is removed. */
export type ToastVariant = 'info' | 'success' | 'warning' | 'error' | 'busy'

export interface ToastInput {
  title: string
  description?: string
  variant?: ToastVariant
  action?: { label: string; onSelect: () => void }
}

export interface Toast extends ToastInput {
  id: number
  variant: ToastVariant
  /** How often it was raised while it showed. */
  count: number
}

interface ToastStore {
  toasts: Toast[]
  /** CSS lengths, one for each open side panel that the toasts keep clear of. */
  rightInsets: string[]
  /** Of the open dialogs in the middle of the window. */
  dialogCount: number
  remove: (id: number) => void
}

export const useToastStore = create<ToastStore>((set) => ({
  toasts: [],
  rightInsets: [],
  dialogCount: 0,
  remove: (id) => set(({ toasts }) => ({ toasts: toasts.filter((shown) => shown.id !== id) })),
}))

/** Quicker work would only make its toast flash. */
const BUSY_AFTER_MS = 500

let lastId = 0

/** Shows a short message and returns its id. One that shows already is counted, unless either has an action. */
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

/** For work that has no dialog or button to show that it is under way. */
export async function withBusyToast<Result>(title: string, work: () => Promise<Result>): Promise<Result> {
  const busy: Toast = { id: ++lastId, title, variant: 'busy', count: 1 }
  const timer = setTimeout(() => useToastStore.setState(({ toasts }) => ({ toasts: [...toasts, busy] })), BUSY_AFTER_MS)
  try {
    return await work()
  } finally {
    clearTimeout(timer)
    useToastStore.getState().remove(busy.id)
  }
}

/** Keeps the toasts this far from the right edge until the returned function is called. */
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

/** Keeps the toasts off the buttons of a centred dialog until the returned function is called. */
export function holdToastsOffDialog(): () => void {
  const count = (by: number) => useToastStore.setState(({ dialogCount }) => ({ dialogCount: dialogCount + by }))
  count(1)
  return () => count(-1)
}

export function reportError(error: unknown): void {
  toast({ title: messageOf(error), variant: 'error' })
}

/** For the `catch` of a save that fails: a toast tells of it, and the form gets the error for a line of its own. */
export function announceFailure(title: string): (error: unknown) => never {
  return (error) => {
    toast({ title, description: messageOf(error), variant: 'error' })
    throw error
  }
}

/** Whether the action finished. Its failure has been shown. */
export async function attempt(action: () => Promise<unknown>): Promise<boolean> {
  try {
    await action()
    return true
  } catch (error) {
    reportError(error)
    return false
  }
}
