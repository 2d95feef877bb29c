import type { InvokePayload } from '#contract/ipc/invoke'
import { invoke } from '../bridge.ts'
import { reportError } from './layers/toast.ts'

/** The first chosen path; undefined after cancelling, or after an error, which has been shown already. */
export function pickPath(options: InvokePayload<'dialog.openFile'> = {}): Promise<string | undefined> {
  return invoke('dialog.openFile', options).then(({ canceled, paths }) => (canceled ? undefined : paths[0]), failed)
}

/** Asks for a file to save to. The main process then allows this window to write there. */
export function pickSavePath(options: InvokePayload<'dialog.saveFile'> = {}): Promise<string | undefined> {
  return invoke('dialog.saveFile', options).then(({ canceled, path }) => (!canceled && path) || undefined, failed)
}

function failed(error: unknown): undefined {
  reportError(error)
}
