import { create } from 'zustand'
import type { LeftBehind } from '#contract/ipc/views/sessions'
import { on } from '../bridge.ts'

/** What still shows the machine to which its host led before it was edited. */
export const useLeftBehind = create<LeftBehind>(() => ({ sessionIds: [], sftpIds: [] }))

export const followLeftBehind = (): (() => void) =>
  on('session.leftBehind', (leftBehind) => useLeftBehind.setState(leftBehind))
