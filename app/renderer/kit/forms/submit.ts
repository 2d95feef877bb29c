import { useEffect, useRef, useState } from 'react'
import { messageOf } from '#core-model/errors'
import { reportError } from '../layers/toast.ts'

/** One request at a time, and the message of the last one that failed. Once its form has closed, that is a toast. */
export function useSubmit(isComplete: boolean, request: () => Promise<unknown>) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])
  const canSubmit = isComplete && !isBusy

  function submit(): void {
    if (!canSubmit) return
    setError(undefined)
    setBusy(true)
    request()
      .catch((failure: unknown) => (isMounted.current ? setError(messageOf(failure)) : reportError(failure)))
      .finally(() => setBusy(false))
  }
  return { submit, canSubmit, isBusy, error }
}
