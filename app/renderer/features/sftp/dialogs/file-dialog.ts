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

/**
 * Of the window and not of a pane's view, so that an edited text outlives a change of tab. The first is shown: a dialog
 * that a late answer opens waits, and does not take the place of one that is being typed in.
 */
export const useFileDialogs = create<{ queue: OpenFileDialog[] }>(() => ({ queue: [] }))

export function openFileDialog(pane: PaneModel, dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: [...queue, { pane, dialog }] }))
}

export function replaceFileDialog(pane: PaneModel, dialog: FileDialog): void {
  useFileDialogs.setState(({ queue }) => ({ queue: queue.with(0, { pane, dialog }) }))
}

export const closeFileDialog = (): void => useFileDialogs.setState(({ queue }) => ({ queue: queue.slice(1) }))
