import { create } from 'zustand'
import { useLockState } from './lock.ts'

/** A value that was typed somewhere and not saved yet. */
interface Kept {
  value: unknown
  isSecret: boolean
}

/** By the place and the name of the value there. */
const useKeptStore = create<Record<string, Kept>>(() => ({}))
const { getState, setState } = useKeptStore

/**
 * Like `useState`, for what a person has typed, and would lose with the component by a look elsewhere. `place` is the id
 * of what it belongs to, such as a pane; whoever ends that calls `forgetKept`. A secret is forgotten by the lock.
 */
export function useKept<Value>(place: string, name: string, initial: Value, isSecret = false) {
  const key = `${place} ${name}`
  const value = useKeptStore((kept) => (key in kept ? (kept[key]!.value as Value) : initial))
  const set = (next: Value): void => setState({ [key]: { value: next, isSecret } })
  return [value, set] as const
}

export const forgetKept = (place: string): void => drop((key) => key.startsWith(`${place} `))

export const forgetSecretsOnLock = (): (() => void) =>
  useLockState.subscribe(({ locked }) => locked && drop((_, { isSecret }) => isSecret))

function drop(isOver: (key: string, kept: Kept) => boolean): void {
  const left = Object.entries(getState()).filter(([key, kept]) => !isOver(key, kept))
  if (left.length < Object.keys(getState()).length) setState(Object.fromEntries(left), true)
}
