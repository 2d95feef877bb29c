import { useState } from 'react'
import { messageOf } from '#core-model/errors'
import { reportError } from '../layers/toast.ts'
import { useMounted } from '../mounted.ts'

/**
 * Runs one request at a time, and keeps the message of the last error. If the form has closed, that shows as a toast.
 */
export function useSubmit<Args extends unknown[]>(isComplete: boolean, request: (...args: Args) => Promise<unknown>) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const isMounted = useMounted()
  const canSubmit = isComplete && !isBusy

  function submit(...args: Args): void {
    if (!canSubmit) return
    setError(undefined)
    setBusy(true)
    request(...args)
      .catch((failure: unknown) => (isMounted.current ? setError(messageOf(failure)) : reportError(failure)))
      .finally(() => setBusy(false))
  }
  return { submit, canSubmit, isBusy, error }
}
