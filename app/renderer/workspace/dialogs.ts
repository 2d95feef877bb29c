import { create } from 'zustand'

/** The questions of the workspace. The terminal feature draws them, and a feature with a further one adds its kind here. */
export type WorkspaceDialog =
  | { kind: 'confirmClose'; scope: 'tab' | 'pane'; id: string; title: string; busy: 'command' }
  /** `running` is the titles of the busy ones. */
  | { kind: 'confirmCloseMany'; tabIds: string[]; running: string[] }
  | { kind: 'telnetWarning'; hostId: string; label: string; proceed: () => void }

/** Shown one at a time, the oldest first. */
export const useWorkspaceDialogs = create<{ dialogs: WorkspaceDialog[] }>(() => ({ dialogs: [] }))

export function openDialog(dialog: WorkspaceDialog): void {
  useWorkspaceDialogs.setState(({ dialogs }) => ({ dialogs: [...dialogs, dialog] }))
}

export function closeDialog(dialog: WorkspaceDialog): void {
  useWorkspaceDialogs.setState(({ dialogs }) => ({ dialogs: dialogs.filter((other) => other !== dialog) }))
}
