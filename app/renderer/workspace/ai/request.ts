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
  /** The model is being waited for; not while the person reads what will be sent. */
  pending: boolean
  /** How long it has been pending. */
  seconds: number
  /** Why the last request failed. Shown by `AiErrorNotice`. */
  error: unknown
  /** One request at a time. Null when it was declined, cancelled or failed, and while another runs. */
  run: (input: AiRequestInput) => Promise<AiResult | null>
  cancel: () => void
}

/** The one way of a window to an AI provider. A request ends with the component that made it. */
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
    // It may have ended meanwhile.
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
