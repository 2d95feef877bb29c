import { useEffect } from 'react'
import { invoke } from '../bridge.ts'
import { ignoreFailure } from '../state/subscriptions.ts'

let holders = 0

/** While any component has unsaved input, closing the window asks first, as closing the component does. */
export function useUnsaved(isUnsaved: boolean): void {
  useEffect(() => (isUnsaved ? hold() : undefined), [isUnsaved])
}

function hold(): () => void {
  if (++holders === 1) tell(true)
  return () => {
    if (--holders === 0) tell(false)
  }
}

function tell(unsaved: boolean): void {
  ignoreFailure(invoke('window.setUnsaved', { unsaved }))
}
