import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { invoke, on } from '../../bridge.ts'
import { exportFileStem, formatLogSize } from '../../format/logs.ts'
import { i18n } from '../../i18n/i18n.ts'
import { pickSavePath } from '../../kit/file-dialogs.ts'
import { toast } from '../../kit/layers/toast.ts'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { useNamedHosts } from '../../state/host-names.ts'
import { useIsAppBlocked } from '../../state/lock.ts'
import { notifyError } from '../../workspace/notices.ts'
import { RECORDINGS_QUERY } from './query.ts'

/** A new recording has nothing to play until its first save, which sends no event. */
const FIRST_SAVE_POLL_MS = 2000
/** Chunks for each request: one or two megabytes, which the main process can read between two key presses. */
const CHUNKS_TOGETHER = 16
/**
 * Few at a time: reading keeps the main process busy, and a person who moves down the list should not wait for the
 * skipped ones.
 */
const READS_AT_ONCE = 4

/** All recordings on this computer, updated while the component is mounted. */
export function useRecordings() {
  const client = useQueryClient()
  const isAppBlocked = useIsAppBlocked()
  useEffect(
    () => on('recordings.changed', () => void client.invalidateQueries({ queryKey: RECORDINGS_QUERY.queryKey })),
    [client],
  )
  return useQuery({
    ...RECORDINGS_QUERY,
    select: useNamedHosts(),
    refetchInterval: ({ state }) => !isAppBlocked && state.data?.some(isUnsaved) && FIRST_SAVE_POLL_MS,
  })
}

export function useRecordingList(recordings: readonly SessionRecording[] | undefined) {
  return useRecordList(
    useMemo(
      () => (recordings ?? []).map((row) => ({ row, text: `${row.hostLabel}\n${row.protocol}`.toLowerCase() })),
      [recordings],
    ),
  )
}

export const isUnsaved = ({ live, byteLength }: SessionRecording): boolean => live && byteLength === 0

/** The number of pieces that `readPieces` passes on. */
export const pieceCount = ({ chunkCount }: SessionRecording): number => Math.ceil(chunkCount / CHUNKS_TOGETHER)

/** Passes on the pieces of a recording as they arrive, in any order. */
export async function readPieces(
  recording: SessionRecording,
  signal: AbortSignal,
  take: (place: number, piece: Uint8Array) => void,
): Promise<void> {
  const { id } = recording
  const places = Array(pieceCount(recording)).keys()
  const readOn = async () => {
    for (const place of places) {
      const start = place * CHUNKS_TOGETHER
      const { cast } = await invoke('recordings.read', { id, start, end: start + CHUNKS_TOGETHER })
      if (signal.aborted) return
      take(place, cast)
    }
  }
  await Promise.all(Array.from({ length: READS_AT_ONCE }, readOn))
}

export const recordingName = ({ hostLabel }: SessionRecording): string => hostLabel || i18n.t('recordings:list.local')

export async function deleteRecording({ id }: SessionRecording): Promise<void> {
  await invoke('recordings.delete', { ids: [id] })
  toast({ title: i18n.t('recordings:toast.deleted'), variant: 'success' })
}

/** Asks for a file name first. An error has been shown already. */
export async function exportRecording({ id, hostLabel, startedAt, part }: SessionRecording): Promise<void> {
  const path = await pickSavePath({
    title: i18n.t('recordings:export.title'),
    defaultPath: `${exportFileStem(hostLabel, startedAt)}${part > 1 ? `-part${part}` : ''}.cast`,
    filters: [{ name: i18n.t('recordings:export.filter'), extensions: ['cast'] }],
  })
  if (path === undefined) return
  try {
    const { bytes } = await invoke('recordings.export', { id, path })
    const description = i18n.t('recordings:export.doneDetail', { path, size: formatLogSize(bytes) })
    toast({ title: i18n.t('recordings:export.done'), description, variant: 'success' })
  } catch (error) {
    notifyError(error, i18n.t('recordings:export.failed'))
  }
}

/** "1:05", or "1:02:05" from an hour on. */
export function formatDuration(ms: number): string {
  const total = Math.max(0, Math.floor(ms / 1000))
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60]
  const inTwoDigits = (part: number) => String(part).padStart(2, '0')
  return hours > 0 ? `${hours}:${inTwoDigits(minutes)}:${inTwoDigits(seconds)}` : `${minutes}:${inTwoDigits(seconds)}`
}
