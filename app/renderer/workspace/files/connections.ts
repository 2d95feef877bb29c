import { create } from 'zustand'

export type FileConnection = 'connecting' | 'connected' | 'failed' | 'closed'

/** The state of the connection of each file pane that is not only restored, by pane id. */
export const useFileConnections = create<Record<string, FileConnection>>(() => ({}))
