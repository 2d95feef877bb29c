import { waitNotificationKind } from '#core-model/connect/connect-text'
import type { PromptRequestMessage } from '#core-model/connect/prompts'
import { waitOfPrompt } from '../connect/progress.ts'
import type { NotificationInput, Notify } from './service.ts'
import { lastName } from './transfers.ts'

export interface AskedPrompts {
  onAsked(listener: (message: PromptRequestMessage) => void): () => void
  /** The question was answered or withdrawn, or has timed out. */
  onEnded(listener: (promptId: string) => void): () => void
}

/**
 * Reports questions that wait for the person, and settles them when they no longer do. Returns the unsubscribe
 * function.
 */
export function watchPrompts(prompts: AskedPrompts, notify: Notify, settle: (id: string) => void): () => void {
  /** The notification of each open question. */
  const records = new Map<string, string>()
  const offs = [
    prompts.onAsked((message) => {
      const report = reportOf(message)
      const record = report && notify(report)
      if (record) records.set(message.promptId, record.id)
    }),
    prompts.onEnded((promptId) => {
      const id = records.get(promptId)
      records.delete(promptId)
      if (id !== undefined) settle(id)
    }),
  ]
  return () => offs.forEach((off) => off())
}

function reportOf({ kind, payload }: PromptRequestMessage): NotificationInput | undefined {
  if (kind === 'hostkey-changed')
    return { kind: 'session.security', params: { host: payload.label, reason: 'hostkey-changed' }, sticky: true }
  if (kind === 'xfer-conflict')
    return {
      kind: 'transfer.needsAnswer',
      params: { name: lastName(payload.path) },
      source: { transferId: payload.xferId },
      actions: ['show-transfers'],
      sticky: true,
      dedupeKey: `xfer:${payload.xferId}:conflict`,
    }
  if (kind !== 'hostkey-new' && kind !== 'auth' && kind !== 'passphrase') return undefined
  const wait = waitOfPrompt(kind, payload)
  const { progressId } = payload
  const host = 'label' in payload ? payload.label : payload.hopLabel
  if (!wait || progressId === undefined) return undefined
  return {
    kind: 'terminal.input',
    params: { host: host ?? null, waiting: waitNotificationKind(wait) },
    source: { sessionId: progressId },
    actions: ['open-session'],
    dedupeKey: `connect:${progressId}:${wait}`,
  }
}
