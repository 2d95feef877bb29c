/*
 * Finds, reads and bookmarks stored session logs. A log is a `session_log` record among the
 * entities plus numbered chunks in `logChunks`. Reading goes from the record's id and chunk count
 * to the chunks, then to decoded events, while bookmarking changes the record alone.
 */
import { errorWithText } from '#core-model/error-text'
import type { LogEvent, SessionLog } from '#core-model/terminal/session-log'
import type { VelmarchApp } from '#services/app'
import { yieldIfOverdue } from '#store/time-slice'
import type { RecordOf } from '#store/types'
import { eventsIn } from './log-events.ts'

/** The logs of one vault, or of all vaults. Newest first. */
export async function listLogs(
  { entities }: VelmarchApp,
  { vaultId, hostId }: { vaultId?: string | undefined; hostId?: string | undefined } = {},
): Promise<RecordOf<'session_log'>[]> {
  const logs = await (vaultId ? entities.list('session_log', vaultId) : entities.listAll('session_log'))
  // `filter` returns a new array, so the in-place sort leaves the listed one untouched. Equal
  // start times fall back to the id, which keeps the order stable.
  return logs
    .filter((log) => hostId === undefined || log.hostId === hostId)
    .sort((a, b) => b.startedAt - a.startedAt || (a.id < b.id ? -1 : 1))
}

export async function requireLog(
  { entities }: Pick<VelmarchApp, 'entities'>,
  id: string,
): Promise<RecordOf<'session_log'>> {
  const log = await entities.get(id)
  // The id of another type of entity fails just like an unknown one.
  if (log?.type !== 'session_log') throw errorWithText('NOT_FOUND_record', { id })
  return log
}

/** Reads the chunks of a log. Those that are missing on this device are downloaded from the account first. */
export async function readLogChunks(app: VelmarchApp, log: SessionLog): Promise<Uint8Array[]> {
  const { id, vaultId, chunkCount } = log
  const { logChunks } = app.store
  let indexes = await logChunks.list(id)
  if (indexes.length < chunkCount && (await app.account.status()).mode === 'account') {
    // Without sync this does nothing, and the caller gets the chunks that are here, without an
    // error.
    await app.sync?.account.downloadLog?.(id, vaultId, chunkCount)
    indexes = await logChunks.list(id)
  }
  const chunks: Uint8Array[] = []
  for (const index of indexes) chunks.push(await logChunks.get(id, index))
  return chunks
}

export async function readLogEvents(app: VelmarchApp, log: SessionLog): Promise<LogEvent[]> {
  const events: LogEvent[][] = []
  for (const chunk of await readLogChunks(app, log)) {
    await yieldIfOverdue()
    events.push(eventsIn(chunk))
  }
  return events.flat()
}

/** A bookmarked log is kept when the host gets a newer one. */
export async function bookmarkLog(
  app: VelmarchApp,
  id: string,
  { bookmarked, comment }: { bookmarked: boolean; comment?: string | undefined },
): Promise<void> {
  await app.entities.transaction(async (entities) => {
    // Read inside the transaction, because the whole record is written back.
    const log = await requireLog({ entities }, id)
    // An omitted comment keeps the old one; an empty one clears it.
    await entities.save({ ...log, bookmarked, comment: comment ?? log.comment })
  })
}
