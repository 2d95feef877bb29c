import { create } from 'zustand'

/** The questions of the workspace. A feature adds its kind here, and draws it through `registerDialog`. */
export type WorkspaceDialog =
  | { kind: 'confirmClose'; scope: 'tab' | 'pane'; id: string; title: string; busy: 'command' }
  /** `running` is the titles of the busy ones. */
  | { kind: 'confirmCloseMany'; tabIds: string[]; running: string[] }
  | { kind: 'telnetWarning'; hostId: string; label: string; proceed: () => void }
  | { kind: 'paste'; paneId: string; text: string; lineCount: number; byteLength: number }
  | { kind: 'osc52'; paneId: string; text: string }
  | { kind: 'link'; url: string }
  /** `awaiting` is the panes that stand at a password prompt. */
  | { kind: 'broadcast'; paneIds: string[]; sessionIds: string[]; data: string; awaiting: string[] }
  | { kind: 'saveHost'; paneId: string; target: { username: string; address: string; port: number } }

export type DialogOf<Kind extends WorkspaceDialog['kind']> = Extract<WorkspaceDialog, { kind: Kind }>

/** Shown one at a time, the oldest first. */
export const useWorkspaceDialogs = create<{ dialogs: WorkspaceDialog[] }>(() => ({ dialogs: [] }))

export function openDialog(dialog: WorkspaceDialog): void {
  useWorkspaceDialogs.setState(({ dialogs }) => ({ dialogs: [...dialogs, dialog] }))
}

export function closeDialog(dialog: WorkspaceDialog): void {
  useWorkspaceDialogs.setState(({ dialogs }) => ({ dialogs: dialogs.filter((other) => other !== dialog) }))
}

/** The key that closes may be pressed again while its question stands. */
export function askToClose(scope: 'tab' | 'pane', id: string, title: string): void {
  const isAsked = useWorkspaceDialogs
    .getState()
    .dialogs.some((other) => other.kind === 'confirmClose' && other.id === id)
  if (!isAsked) openDialog({ kind: 'confirmClose', scope, id, title, busy: 'command' })
}

/** A program may ask without end: a pane has one such question, with the newest text. */
export function askToCopy(paneId: string, text: string): void {
  const { dialogs } = useWorkspaceDialogs.getState()
  const dialog: WorkspaceDialog = { kind: 'osc52', paneId, text }
  const at = dialogs.findIndex((other) => other.kind === 'osc52' && other.paneId === paneId)
  useWorkspaceDialogs.setState({ dialogs: at < 0 ? [...dialogs, dialog] : dialogs.with(at, dialog) })
}

export function closeDialogsOf(paneId: string): void {
  const { dialogs } = useWorkspaceDialogs.getState()
  for (const dialog of dialogs) if ('paneId' in dialog && dialog.paneId === paneId) closeDialog(dialog)
}
