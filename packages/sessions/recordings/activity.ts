/*
 * Merges connections, session logs and recordings into one time-ordered list of flat rows, and
 * writes such rows as CSV or NDJSON text. Each source is first mapped to a shape with a numeric
 * time, which is sorted on and only then turned into ISO text. The field list fixes both the row
 * type and the CSV columns, so header and cells keep the same order.
 */
import type { ConnectionHistory } from '#core-model/records/history'
import type { SessionLog } from '#core-model/terminal/session-log'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { csvCell } from '#core-model/text/csv'

const FIELDS = ['at', 'kind', 'hostId', 'hostLabel', 'detail', 'endedAt'] as const
type ActivityRow = Record<(typeof FIELDS)[number], string | null>

interface Activity {
  connections: readonly ConnectionHistory[]
  logs: readonly SessionLog[]
  recordings: readonly SessionRecording[]
}

/** One row for each connection, log and recording, oldest first. */
export function activityRows({ connections, logs, recordings }: Activity): ActivityRow[] {
  const rows = [
    ...connections.map(({ connectedAt, hostId, label, protocol, quick }) => ({
      time: connectedAt,
      kind: 'connection',
      hostId,
      hostLabel: label,
      detail: quick ? `${protocol} ${quick.username}@${quick.address}:${quick.port}` : protocol,
      endedAt: null,
    })),
    ...logs.map((log) => ({
      ...log,
      time: log.startedAt,
      kind: 'session_log',
      detail: detailOf(log, log.endedAt - log.startedAt),
    })),
    ...recordings.map((recording) => ({
      ...recording,
      time: recording.startedAt,
      kind: 'recording',
      detail: detailOf(recording, recording.durationMs) + (recording.part > 1 ? `, part ${recording.part}` : ''),
    })),
  ]
  // The sort is stable: at equal times, connections come before logs and logs before recordings.
  // The map then drops the other fields that spreading a log or recording has brought along.
  return rows
    .sort((a, b) => a.time - b.time)
    .map(({ time, kind, hostId, hostLabel, detail, endedAt }) => ({
      at: isoTime(time),
      kind,
      hostId,
      hostLabel,
      detail,
      endedAt: endedAt === null ? null : isoTime(endedAt),
    }))
}

export function activityFile(rows: readonly ActivityRow[], format: 'csv' | 'ndjson'): string {
  if (format === 'ndjson') return rows.map((row) => `${JSON.stringify(row)}\n`).join('')
  const lines = rows.map((row) => FIELDS.map((field) => csvCell(row[field])).join())
  return [FIELDS.join(), ...lines].map((line) => `${line}\r\n`).join('')
}

function detailOf(
  { protocol, byteLength }: Pick<SessionLog | SessionRecording, 'protocol' | 'byteLength'>,
  ms: number,
) {
  // For example, ssh with 1500 ms and 2048 bytes gives "ssh, 2 s, 2048 bytes".
  return `${protocol}, ${Math.round(ms / 1000)} s, ${byteLength} bytes`
}

/** Null if there is no such date: a teammate's device may have sent any number. */
function isoTime(ms: number): string | null {
  // For an invalid date toJSON returns null, where toISOString would throw and one bad row would
  // fail the whole export.
  return new Date(ms).toJSON()
}
