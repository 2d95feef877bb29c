import { useEffect } from 'react'
import { create } from 'zustand'
import { invoke } from '../bridge.ts'
import { ignoreFailure } from '../state/subscriptions.ts'

const useProtection = create(() => ({ isProtected: false }))

let holders = 0
let isAskedFor = false
let release: ReturnType<typeof setTimeout> | undefined

/**
 * Keeps the window out of screenshots while any component that asks for it is mounted. Returns whether the system
 * supports that.
 */
export function useContentProtection(isActive = true): boolean {
  useEffect(() => (isActive ? hold() : undefined), [isActive])
  return useProtection(({ isProtected }) => isProtected)
}

function hold(): () => void {
  clearTimeout(release)
  holders += 1
  if (!isAskedFor) ask(true)
  return () => {
    holders -= 1
    // Delayed, so that the protection does not lapse when one dialog replaces another.
    if (holders === 0) release = setTimeout(() => ask(false))
  }
}

function ask(enabled: boolean): void {
  isAskedFor = enabled
  // If this fails, the secret is still shown, but without claiming protection.
  ignoreFailure(invoke('window.setContentProtection', { enabled }).then((answer) => useProtection.setState(answer)))
}
