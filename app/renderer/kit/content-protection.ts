import { useEffect } from 'react'
import { create } from 'zustand'
import { invoke } from '../bridge.ts'
import { ignoreFailure } from '../state/subscriptions.ts'

const useProtection = create(() => ({ isProtected: false }))

let holders = 0
let isAskedFor = false
let release: ReturnType<typeof setTimeout> | undefined

/**
 * Keeps the window out of screenshots for as long as anything that asks for it is shown. Gives whether the system does
 * so: not every one can.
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
    // One dialog may give way to the next, and the protection must not lapse between them.
    if (holders === 0) release = setTimeout(() => ask(false))
  }
}

function ask(enabled: boolean): void {
  isAskedFor = enabled
  // A secret is shown without protection too; it is only not claimed then.
  ignoreFailure(invoke('window.setContentProtection', { enabled }).then((answer) => useProtection.setState(answer)))
}
