import { useEffect, useEffectEvent } from 'react'
import { create } from 'zustand'
import type {
  PromptKind,
  PromptRequestMessage,
  PromptRespondMessage,
  PromptResponse,
} from '#core-model/connect/prompts'
import { send } from '../bridge.ts'
import { forgetKept } from './kept.ts'

export type Prompt<Kind extends PromptKind = PromptKind> = Extract<PromptRequestMessage, { kind: Kind }>

/** The kinds of questions that a pane's connect screen can show. */
export const CONNECT_PROMPT_KINDS: ReadonlySet<PromptKind> = new Set([
  'hostkey-new',
  'hostkey-changed',
  'auth',
  'passphrase',
] as const)

/** The answer that is sent when a question is dismissed. */
const DENY_RESPONSES: { [Kind in PromptKind]: PromptResponse<Kind> } = {
  'hostkey-new': { accept: false },
  'hostkey-changed': { accept: false },
  auth: { cancel: true },
  passphrase: { cancel: true },
  'xfer-conflict': { action: 'cancel', applyToAll: false },
  'save-credentials': { save: false },
  'broadcast-confirm': { confirm: false },
  'team-host-changed': { accept: false },
}

interface PromptsStore {
  /** The main process's open questions to this window, oldest first. */
  queue: Prompt[]
  /** Ignores a question that is already queued: after an unlock, all pending ones are sent again. */
  push: (prompt: Prompt) => void
  respond: (promptId: string, response: PromptResponse<PromptKind>) => void
  /** Removes the questions of a connection attempt that has ended. The main process has withdrawn them already. */
  withdraw: (progressId: string) => void
  /** Removes a question without an answer. */
  drop: (promptId: string) => void
  dismiss: (promptId: string) => void
}

export const usePromptsStore = create<PromptsStore>((set, get) => {
  const find = (promptId: string) => get().queue.find((prompt) => prompt.promptId === promptId)
  return {
    queue: [],
    push(prompt) {
      if (!find(prompt.promptId)) set({ queue: [...get().queue, prompt] })
    },
    respond(promptId, response) {
      const prompt = find(promptId)
      if (!prompt) return
      get().drop(promptId)
      send('prompt.respond', { promptId, kind: prompt.kind, response } as PromptRespondMessage)
    },
    withdraw(progressId) {
      for (const prompt of get().queue) if (promptProgressId(prompt) === progressId) get().drop(prompt.promptId)
    },
    drop(promptId) {
      set({ queue: get().queue.filter((prompt) => prompt.promptId !== promptId) })
      forgetKept(promptId)
    },
    dismiss(promptId) {
      const prompt = find(promptId)
      if (prompt) get().respond(promptId, DENY_RESPONSES[prompt.kind])
    },
  }
})

interface Job {
  cancelLabel: string
  cancel: () => void
}

/** The jobs on many hosts: the one in the open dialog, and by their ids those whose hosts connect just now. */
export const useCoveredJob = create<{ job?: Job; connecting: ReadonlyMap<string, Job> }>(() => ({
  connecting: new Map(),
}))

/** The job that a question probably belongs to. */
export const useAskingJob = (): Job | undefined =>
  useCoveredJob(({ job, connecting }) => job ?? [...connecting.values()].at(-1))

/** Call this at every change of a job that goes on without its dialog. */
export function noteConnecting(id: string, hosts: readonly { status: string }[], job: Job): void {
  const connecting = new Map(useCoveredJob.getState().connecting)
  if (hosts.some(({ status }) => status === 'connecting')) connecting.set(id, job)
  else if (!connecting.delete(id)) return
  useCoveredJob.setState({ connecting })
}

/** The questions of the job's hosts cover its dialog, so each one has a button that cancels the job. */
export function useCancelInQuestions(isRunning: boolean, cancelLabel: string, cancel: () => void): void {
  const offer = useEffectEvent(() => useCoveredJob.setState({ job: { cancelLabel, cancel } }))
  useEffect(() => {
    if (!isRunning) return
    offer()
    return () => useCoveredJob.setState({ job: undefined })
  }, [isRunning])
}

/** The progress id of the connection attempt that a question belongs to. */
export const promptProgressId = ({ payload }: Prompt): string | undefined =>
  'progressId' in payload ? payload.progressId : undefined
