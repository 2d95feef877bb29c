import { create } from 'zustand'
import type {
  PromptKind,
  PromptRequestMessage,
  PromptRespondMessage,
  PromptResponse,
} from '#core-model/connect/prompts'
import { send } from '../bridge.ts'
import { forgetKept } from './kept.ts'
import { without } from './without.ts'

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
  notice: { accept: false },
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

/** What runs on many hosts, by the job ids of their questions, which may cover the dialog that cancels it. */
export const useJobs = create<Readonly<Record<string, Job>>>(() => ({}))

/** Without `job`, it has ended. */
export const noteJob = (jobId: string, job?: Job): void =>
  useJobs.setState((jobs) => (job ? { ...jobs, [jobId]: job } : without(jobs, jobId)), true)

/** The progress id of the connection attempt that a question belongs to. */
export const promptProgressId = ({ payload }: Prompt): string | undefined =>
  'progressId' in payload ? payload.progressId : undefined
