import { useEffect } from 'react'
import { create } from 'zustand'
import type { EventPayload } from '#contract/ipc/messages'
import type { RecordingStateView } from '#contract/ipc/views/recordings'
import { invoke } from '../../bridge.ts'
import { withAnswer } from '../../state/session-answers.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'

/** By session id: null if it is not recorded, missing until the main process has answered. */
export const useRecordingStates = create<{ bySession: Readonly<Record<string, RecordingStateView | null>> }>(() => ({
  bySession: {},
}))

const asking = new Set<string>()

/** Also null until the first answer for the session. */
export function recordingOf(sessionId: string): RecordingStateView | null {
  const known = useRecordingStates.getState().bySession[sessionId]
  if (known === undefined && !asking.has(sessionId)) ignoreFailure(ask(sessionId))
  return known ?? null
}

export function useRecording(sessionId: string | null): RecordingStateView | null {
  useEffect(() => {
    if (sessionId) recordingOf(sessionId)
  }, [sessionId])
  return useRecordingStates(({ bySession }) => (sessionId && bySession[sessionId]) || null)
}

export function keepRecording({ sessionId, state }: EventPayload<'session.recording'>): void {
  useRecordingStates.setState(({ bySession }) => ({
    bySession: withAnswer(bySession, sessionId, state, (recording) => recording !== null),
  }))
}

/** Null when the session cannot be recorded, for example because it has ended. */
export async function startRecording(sessionId: string, input: boolean): Promise<RecordingStateView | null> {
  const state = await invoke('session.recording.start', { sessionId, input })
  keepRecording({ sessionId, state })
  return state
}

/** Returns false when the host or its team requires the recording, which then continues. */
export async function stopRecording(sessionId: string): Promise<boolean> {
  const { stopped } = await invoke('session.recording.stop', { sessionId })
  if (stopped) keepRecording({ sessionId, state: null })
  return stopped
}

async function ask(sessionId: string): Promise<void> {
  asking.add(sessionId)
  try {
    const state = await invoke('session.recording.get', { sessionId })
    // An event that arrived before this answer is newer.
    if (useRecordingStates.getState().bySession[sessionId] === undefined) keepRecording({ sessionId, state })
  } finally {
    asking.delete(sessionId)
  }
}
