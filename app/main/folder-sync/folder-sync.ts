/*
 * Connects the folder sync of whichever app the context has open to the `folderSync.status` event,
 * and hands out its port on request.
 */
import { VelmarchError } from '#core-model/errors'
import type { FolderSyncPort } from '#services/sync-ports'
import type { ProfileContext } from '../context/context.ts'

/** Folder sync of the open profile. Its windows hear how it stands. */
export class FolderSync {
  readonly #context: ProfileContext

  constructor(context: ProfileContext) {
    this.#context = context
    const { events } = context.options
    context.on('opened', (app) => app.folderSync?.onStatus((status) => events.emit('folderSync.status', status)))
  }

  /**
   * Looked up at each access, so it follows the context's current app.
   */
  get port(): FolderSyncPort {
    const { folderSync } = this.#context.app
    if (!folderSync) throw new VelmarchError('NOT_AVAILABLE', 'This build has no folder sync')
    return folderSync
  }
}
