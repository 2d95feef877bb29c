import { create } from 'zustand'
import type { FsEntry } from '#core-model/connect/prompts'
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

/** Of the window and not of a pane's view, so that an edited text outlives a change of tab. The first is shown. */
export const useFileDialogs = create<{ queue: OpenFileDialog[] }>(() => ({ queue: [] }))

/** A key that is pressed twice before the dialog is drawn opens it once. */
export function openFileDialog(pane: PaneModel, dialog: FileDialog): void {
  if (useFileDialogs.getState().queue.length === 0) queueFileDialog(pane, dialog)
}

/** For what an answer opens: it must not take the place of a dialog that is being typed in. */
export function queueFileDialog(pane: PaneModel, dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: [...queue, { pane, dialog }] }))
}

export function replaceFileDialog(pane: PaneModel, dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: queue.with(0, { pane, dialog }) }))
}

export const closeFileDialog = (): void => useFileDialogs.setState(({ queue }) => ({ queue: queue.slice(1) }))
