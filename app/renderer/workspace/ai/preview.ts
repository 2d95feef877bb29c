import { create } from 'zustand'
import type { InvokeAnswer } from '#contract/ipc/invoke'

export type AiPreview = InvokeAnswer<'ai.preview'>

export interface OpenPreview {
  preview: AiPreview
  answer: (isApproved: boolean) => void
}

/** The request that is about to be sent to an AI provider, until the person has answered. */
export const useAiPreview = create<{ current: OpenPreview | null }>(() => ({ current: null }))

/** Returns whether the person agrees to send it. A preview that is still open is answered with no. */
export function askAiPreview(preview: AiPreview): Promise<boolean> {
  dismissAiPreview()
  return new Promise((resolve) => {
    const answer = (isApproved: boolean) => {
      if (useAiPreview.getState().current === opened) useAiPreview.setState({ current: null })
      resolve(isApproved)
    }
    const opened = { preview, answer }
    useAiPreview.setState({ current: opened })
  })
}

export const dismissAiPreview = (): void => useAiPreview.getState().current?.answer(false)
