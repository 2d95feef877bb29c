import { create } from 'zustand'
import type { FsEntry } from '#core-model/files/fs-entry'
import type { PaneModel } from '../pane/pane-model.ts'

export type FileDialog =
  | { kind: 'mkdir' | 'newFile' | 'symlink' | 'trash' }
  | { kind: 'rename' | 'openWith'; entry: FsEntry }
  | { kind: 'permissions' | 'delete'; entries: FsEntry[] }
  | { kind: 'trashFailed'; entries: FsEntry[]; reason: string }
  | { kind: 'editText' | 'preview'; path: string }

export interface OpenFileDialog {
  pane: PaneModel
  dialog: FileDialog
}

/**
 * Kept per window and not in a pane's component, so that an edited text survives a change of tab. The first dialog is
 * shown.
 */
export const useFileDialogs = create<{ queue: OpenFileDialog[] }>(() => ({ queue: [] }))

/** Ignores a second key press before the dialog has rendered. */
export function openFileDialog(pane: PaneModel, dialog: FileDialog): void {
  if (useFileDialogs.getState().queue.length === 0) queueFileDialog(pane, dialog)
}

/** For a dialog opened by an answer: it must not replace one in which the person is typing. */
export function queueFileDialog(pane: PaneModel, dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: [...queue, { pane, dialog }] }))
}

export function replaceFileDialog(pane: PaneModel, dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: queue.with(0, { pane, dialog }) }))
}

export const closeFileDialog = (): void => useFileDialogs.setState(({ queue }) => ({ queue: queue.slice(1) }))
