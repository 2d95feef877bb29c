import { create } from 'zustand'
import type { FsEntry } from '#core-model/files/fs-entry'
import type { PaneModel } from '../pane/pane-model.ts'
import type { Folder } from '../pane/pane-state.ts'

export type FileDialog =
  | { kind: 'mkdir' | 'newFile' | 'symlink' | 'trash' }
  | { kind: 'rename' | 'openWith'; entry: FsEntry }
  | { kind: 'permissions' | 'delete'; entries: FsEntry[] }
  | { kind: 'trashFailed'; entries: FsEntry[]; reason: string }
  | { kind: 'editText' | 'preview'; path: string }

export interface OpenFileDialog {
  pane: PaneModel
  /** What the person saw when the dialog opened. Its answer concerns this folder, even if the pane has moved on. */
  folder: Folder
  dialog: FileDialog
}

/**
 * Kept per window and not in a pane's component, so that an edited text survives a change of tab. The first dialog is
 * shown.
 */
export const useFileDialogs = create<{ queue: OpenFileDialog[] }>(() => ({ queue: [] }))

/** Ignores a second key press before the dialog has rendered. */
export function openFileDialog(pane: PaneModel, folder: Folder, dialog: FileDialog): void {
  if (useFileDialogs.getState().queue.length === 0) queueFileDialog(pane, folder, dialog)
}

/** For a dialog opened by an answer: it must not replace one in which the person is typing. */
export function queueFileDialog(pane: PaneModel, folder: Folder, dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: [...queue, { pane, folder, dialog }] }))
}

/** Shows another dialog in place of the first one. */
export function replaceFileDialog(dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: queue.with(0, { ...queue[0]!, dialog }) }))
}

export const closeFileDialog = (): void => useFileDialogs.setState(({ queue }) => ({ queue: queue.slice(1) }))
