import { useState } from 'react'
import { CONNECT_PROMPT_KINDS, promptProgressId, usePromptsStore } from '../../../state/prompts.ts'

/** The question that a connection shows in the view, and how to cancel the connection without losing a typed answer. */
export function useQuestion(progressId: string, onCancel: () => void) {
  const prompt = usePromptsStore(({ queue }) =>
    queue.find((queued) => promptProgressId(queued) === progressId && CONNECT_PROMPT_KINDS.has(queued.kind)),
  )
  // Stored with the question's id, so that the next question starts empty.
  const [typed, setTyped] = useState<{ promptId?: string; isConfirming: boolean }>()
  const isDirty = prompt !== undefined && typed?.promptId === prompt.promptId
  const isConfirming = isDirty && typed.isConfirming
  const mark = (isConfirming: boolean) => setTyped({ promptId: prompt?.promptId, isConfirming })

  function cancel(): void {
    if (prompt) usePromptsStore.getState().dismiss(prompt.promptId)
    onCancel()
  }

  return {
    prompt,
    isConfirming,
    cancel,
    requestCancel: () => (isDirty && !isConfirming ? mark(true) : cancel()),
    keepGoing: () => mark(false),
    setDirty: (isTyped: boolean) => (isTyped ? mark(isConfirming) : setTyped(undefined)),
  }
}
