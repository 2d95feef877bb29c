import { useState } from 'react'
import { messageOf } from '#core-model/errors'
import { reportError } from '../layers/toast.ts'
import { useMounted } from '../mounted.ts'

/** One request at a time, and the message of the last one that failed. Once its form has closed, that is a toast. */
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
