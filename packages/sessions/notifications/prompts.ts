import { waitNotificationKind } from '#core-model/connect/connect-text'
import type { PromptPayload, PromptRequestMessage } from '#core-model/connect/prompts'
import { EDIT_IN_PLACE_XFER_PREFIX } from '#core-model/files/edit-in-place'
import { waitOfPrompt } from '../connect/progress.ts'
import type { NotificationInput, Notify, Resolve } from './service.ts'
import { lastName } from './transfers.ts'

export interface AskedPrompts {
  onAsked(listener: (message: PromptRequestMessage) => void): () => void
  /** The question was answered or withdrawn, or has timed out. */
  onEnded(listener: (promptId: string) => void): () => void
}

/** A window needs a moment to show a question, and to report that it does. */
const SHOWN_AFTER_MS = 500

interface PromptPorts {
  notify: Notify
  settle(this: void, id: string): void
  resolve: Resolve
  isSession(this: void, id: string): boolean
}

/**
 * Reports questions that wait for the person, and settles them when they no longer do. A notice stays listed, since
 * somebody may look for it later. Returns the unsubscribe function.
 */
export function watchPrompts(prompts: AskedPrompts, { notify, settle, resolve, isSession }: PromptPorts): () => void {
  /** Ends what was told, or is about to be told, of each open question. */
  const ends = new Map<string, () => void>()
  const offs = [
    prompts.onAsked((message) => {
      if (message.kind === 'notice') return void notify(listedNotice(message.promptId, message.payload))
      const report = reportOf(message, isSession)
      if (!report) return
      const timer = setTimeout(() => {
        const record = notify(report)
        ends.set(message.promptId, () => record && settle(record.id))
      }, SHOWN_AFTER_MS)
      ends.set(message.promptId, () => clearTimeout(timer))
    }),
    prompts.onEnded((promptId) => {
      ends.get(promptId)?.()
      ends.delete(promptId)
      resolve(noticeKey(promptId))
    }),
  ]
  return () => {
    for (const off of offs) off()
    for (const end of ends.values()) end()
  }
}

const noticeKey = (promptId: string) => `notice:${promptId}`

function listedNotice(promptId: string, { title, message, detail }: PromptPayload<'notice'>): NotificationInput {
  // It becomes a single line, and not every paragraph ends with a full stop.
  const text = `${message} ${detail.replaceAll('\n\n', ' · ')}`
  return { kind: 'app.notice', params: { name: title, detail: text }, dedupeKey: noticeKey(promptId) }
}

function reportOf(
  { kind, payload }: PromptRequestMessage,
  isSession: PromptPorts['isSession'],
): NotificationInput | undefined {
  if (kind === 'xfer-conflict') {
    const isEdit = payload.xferId.startsWith(EDIT_IN_PLACE_XFER_PREFIX)
    return {
      kind: 'transfer.needsAnswer',
      params: {
        name: [payload.host, lastName(payload.path)].filter(Boolean).join(': '),
        ...(isEdit && { reason: 'edited' }),
      },
      source: { transferId: payload.xferId },
      actions: ['show-transfers'],
      sticky: true,
      dedupeKey: `xfer:${payload.xferId}:conflict`,
    }
  }
  if (kind === 'hostkey-changed')
    return {
      kind: 'session.security',
      params: { host: payload.label, reason: 'hostkey-changed' },
      sticky: true,
      ...(payload.progressId !== undefined && placeOf(payload.progressId, isSession)),
    }
  if (kind !== 'hostkey-new' && kind !== 'auth' && kind !== 'passphrase') return undefined
  const wait = waitOfPrompt(kind, payload)
  const { progressId } = payload
  const host = 'label' in payload ? payload.label : payload.hopLabel
  if (!wait || progressId === undefined) return undefined
  return {
    kind: 'terminal.input',
    params: { host: host ?? null, waiting: waitNotificationKind(wait) },
    ...placeOf(progressId, isSession),
    dedupeKey: `connect:${progressId}:${wait}`,
  }
}

/** A session connects in its own pane, and an SFTP tab in that of its files. */
function placeOf(id: string, isSession: PromptPorts['isSession']): Pick<NotificationInput, 'source' | 'actions'> {
  return isSession(id)
    ? { source: { sessionId: id }, actions: ['open-session'] }
    : { source: { connectId: id }, actions: ['open-files'] }
}
