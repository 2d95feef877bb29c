import { create } from 'zustand'
import type { FsEntry } from '#core-model/files/fs-entry'
import { i18n } from '../../../i18n/i18n.ts'
import { acceptUnlessBusy } from '../../../kit/layers/offers.ts'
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

/** Kept per window and not in a pane's component, so that an edited text survives a change of tab. */
export const useFileDialogs = create<{ shown: OpenFileDialog | null }>(() => ({ shown: null }))

/** Ignores a second key press before the dialog has rendered. */
export function openFileDialog(pane: PaneModel, folder: Folder, dialog: FileDialog): void {
  if (!useFileDialogs.getState().shown) useFileDialogs.setState({ shown: { pane, folder, dialog } })
}

/** For a dialog that the host's answer brings up. Until then, the person may have gone on to type elsewhere. */
export function offerFileDialog(title: string, ...dialog: Parameters<typeof openFileDialog>): void {
  acceptUnlessBusy({ title, label: i18n.t('common:actions.answer'), accept: () => openFileDialog(...dialog) })
}

/** Shows another dialog in place of the open one. */
export function replaceFileDialog(dialog: FileDialog): void {
  useFileDialogs.setState(({ shown }) => ({ shown: shown && { ...shown, dialog } }))
}

export const closeFileDialog = (): void => useFileDialogs.setState({ shown: null })
