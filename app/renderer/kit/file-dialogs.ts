import type { InvokePayload } from '#contract/ipc/invoke'
import { invoke } from '../bridge.ts'
import { reportError } from './layers/toast.ts'

/** The first path chosen; none after a cancel, or after a failure, which has been shown. */
export function pickPath(options: InvokePayload<'dialog.openFile'> = {}): Promise<string | undefined> {
  return invoke('dialog.openFile', options).then(({ canceled, paths }) => (canceled ? undefined : paths[0]), failed)
}

/** The same for a place to save. The main process lets this window write there. */
export function pickSavePath(options: InvokePayload<'dialog.saveFile'> = {}): Promise<string | undefined> {
  return invoke('dialog.saveFile', options).then(({ canceled, path }) => (!canceled && path) || undefined, failed)
}

function failed(error: unknown): undefined {
  reportError(error)
}
