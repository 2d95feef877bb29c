import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import { isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { invoke } from '../../bridge.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { askAiPreview, dismissAiPreview } from './preview.ts'

type AiRequestInput = Pick<InvokePayload<'ai.complete'>, 'kind' | 'prompt' | 'selectedText'>
export type AiResult = InvokeAnswer<'ai.complete'>

export interface AiRequestHandle {
  /** Whether the model is working. False while the person reads the preview. */
  pending: boolean
  /** Seconds since it became pending. */
  seconds: number
  /** The error of the last request. Shown by `AiErrorNotice`. */
  error: unknown
  /** Runs one request at a time. Null if it was declined, cancelled or failed, or while another is running. */
  run: (input: AiRequestInput) => Promise<AiResult | null>
  cancel: () => void
}

/** Sends requests to the AI provider. A request is cancelled when its component unmounts. */
export function useAiRequest(): AiRequestHandle {
  const current = useRef<string>(null)
  const [waitingSince, setWaitingSince] = useState<number | null>(null)
  const [error, setError] = useState<unknown>(null)
  const seconds = useSecondsSince(waitingSince)

  const run = useCallback(async (input: AiRequestInput): Promise<AiResult | null> => {
    if (current.current) return null
    const requestId = newId()
    const isCurrent = () => current.current === requestId
    current.current = requestId
    setError(null)
    setWaitingSince(Date.now())
    try {
      const { kind, ...question } = input
      const preview = await invoke('ai.preview', question)
      if (isCurrent() && preview.confirm) {
        setWaitingSince(null)
        if (!(await askAiPreview(preview))) return null
        if (isCurrent()) setWaitingSince(Date.now())
      }
      if (!isCurrent()) return null
      const { prompt, selectedText, nonce } = preview
      const previewed = { prompt: prompt.text, ...(selectedText && { selectedText: selectedText.text }) }
      const answer = await invoke('ai.complete', { kind, ...question, requestId, previewed, previewNonce: nonce })
      return isCurrent() ? answer : null
    } catch (failure) {
      if (isCurrent() && !isVelmarchError(failure, 'AI_CANCELLED')) setError(failure)
      return null
    } finally {
      if (isCurrent()) {
        current.current = null
        setWaitingSince(null)
      }
    }
  }, [])

  const cancel = useCallback(() => {
    const requestId = current.current
    if (!requestId) return
    current.current = null
    setWaitingSince(null)
    dismissAiPreview()
    // Fails if the request has just ended.
    ignoreFailure(invoke('ai.cancel', { requestId }))
  }, [])

  useEffect(() => cancel, [cancel])
  return useMemo(
    () => ({ pending: waitingSince !== null, seconds, error, run, cancel }),
    [waitingSince, seconds, error, run, cancel],
  )
}

function useSecondsSince(start: number | null): number {
  const [now, setNow] = useState(0)
  useEffect(() => {
    if (start === null) return undefined
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [start])
  return start === null ? 0 : Math.max(0, Math.floor((now - start) / 1000))
}
