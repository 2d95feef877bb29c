/*
 * Attaches session logs and recorders to the sessions of a test, and collects finished parts and
 * failures in arrays that the test can inspect. The recorders get the same `sessionLogs` that is
 * returned, and the recording service asks them whether a recording is still running.
 */
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { RecordingService } from '#sessions/recordings/recordings'
import { SessionLogs } from '#sessions/logs/session-logs'
import { SessionRecorders } from '#sessions/recordings/session-recorders'
import type { TestSessions } from './sessions.ts'

/** Logs and records sessions like the application does. */
export function followSessions({ app, deps, sessions }: Pick<TestSessions, 'app' | 'deps' | 'sessions'>) {
  const parts: SessionRecording[] = []
  const failures: unknown[] = []
  /** The logs that a window shows. */
  const read = new Set<string>()
  // Looks into `read` at each call, so a test can add or remove ids at any time.
  const sessionLogs = new SessionLogs(app, (id) => read.has(id))
  const recorders = new SessionRecorders({
    sessions,
    deps,
    logs: sessionLogs,
    recordings: app.store.recordings,
    deviceName: 'test',
    userId: async () => null,
    onPart: (recording) => parts.push(recording),
    onFailed: (_id, _recording, error) => failures.push(error),
  })
  return {
    recorders,
    read,
    sessionLogs,
    recordings: new RecordingService(app, (id) => recorders.isRecording(id)),
    parts,
    failures,
  }
}
