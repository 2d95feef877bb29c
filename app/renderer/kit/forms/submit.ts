import { useState } from 'react'
import { messageOf } from '#core-model/errors'

/** One request at a time, and the message of the last one that failed. */
export function useSubmit(isComplete: boolean, request: () => Promise<unknown>) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const canSubmit = isComplete && !isBusy

  function submit(): void {
    if (!canSubmit) return
    setError(undefined)
    setBusy(true)
    request()
      .catch((failure: unknown) => setError(messageOf(failure)))
      .finally(() => setBusy(false))
  }
  return { submit, canSubmit, isBusy, error }
}
