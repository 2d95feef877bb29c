/*
 * Builds complete recordings and session logs, of which a test overrides single fields. The times
 * are made from local date parts, so a clock time such as 09:07 reads the same in every time zone.
 * No field is derived from another: a test that changes the start or end also has to set the
 * duration or size it expects.
 */
import { newId } from '#core-model/ids'
import type { Vault } from '#core-model/records/entities'
import type { SessionLog } from '#core-model/terminal/session-log'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { base, viewOf } from '../profile/records.ts'

/** A recording of twelve minutes, as the main process lists it. */
export const recordingOf = (hostLabel: string, fields: Partial<SessionRecording> = {}): SessionRecording => ({
  id: newId(),
  hostId: null,
  hostLabel,
  protocol: 'ssh',
  startedAt: new Date(2026, 2, 5, 9, 7).getTime(),
  endedAt: new Date(2026, 2, 5, 9, 19).getTime(),
  durationMs: 725_000,
  byteLength: 2048,
  chunkCount: 1,
  cols: 80,
  rows: 24,
  input: false,
  reason: 'session',
  part: 1,
  live: false,
  ...fields,
})

/**
 * The log lasts two minutes, from 14:07 to 14:09. The given fields also override what `base`
 * supplies.
 */
export const logIn = (vault: Pick<Vault, 'id'>, hostLabel: string, fields: Partial<SessionLog> = {}) =>
  viewOf({
    ...base(vault),
    type: 'session_log' as const,
    hostId: null,
    hostLabel,
    protocol: 'ssh' as const,
    startedAt: new Date(2026, 2, 5, 14, 7).getTime(),
    endedAt: new Date(2026, 2, 5, 14, 9).getTime(),
    byteLength: 2048,
    chunkCount: 1,
    truncated: false,
    charset: 'UTF-8' as const,
    cols: 80,
    rows: 24,
    bookmarked: false,
    comment: '',
    authorUserId: null,
    deviceName: 'laptop',
    ...fields,
  })
