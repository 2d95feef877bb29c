import { INVOKE_CHANNELS, type InvokeChannel } from '#contract/ipc/channels'
import { newId } from '#core-model/ids'
import { assertSameMachine } from '#sessions/connect/machine'
import { SftpTrash } from '#sessions/trash'
import type { AppContainer } from '../container/container.ts'
import { waitForCleanup } from '../files/copying.ts'
import { expectText, readText, writeText } from '../files/remote-text.ts'
import { Cancellations } from '../ipc/cancellations.ts'
import type { Router } from '../ipc/router.ts'

/** The core's methods of the same names, except the one that can be stopped. None of them reads a file's content. */
const FS_METHODS = INVOKE_CHANNELS.filter(
  (name): name is Exclude<Extract<InvokeChannel, `fs.${string}`>, 'fs.remove'> =>
    name.startsWith('fs.') && name !== 'fs.remove',
)

/** The file browser: its channels to hosts, local and remote files, the editor and the trash. */
export function registerFileHandlers(router: Router, container: AppContainer): void {
  const { sessionLayer } = container
  const { editInPlace, filePreview } = container.files

  router.handle('sftp.open', async (input, { senderId }) => {
    const pageSignal = sessionLayer.pageSignal(senderId)
    const sessions = await container.sessions()
    pageSignal.throwIfAborted()
    if ('progressId' in input && input.progressId) sessionLayer.progressOwners.set(input.progressId, senderId)
    const options = { ...input, returns: true, signal: pageSignal }
    const channel = await ('sessionId' in input
      ? sessions.openSftp(input.sessionId, options)
      : sessions.sftps.openFor('quick' in input ? { quick: input.quick } : { hostId: input.hostId }, options))
    sessionLayer.sftpOwners.set(channel.sftpId, senderId)
    editInPlace.sendWaiting()
    return channel
  })
  router.handle('session.openSftp', async ({ sessionId }) => (await container.sessions()).openSftp(sessionId))
  router.handle('sftp.close', ({ sftpId }) => sessionLayer.closeSftp(sftpId))

  for (const method of FS_METHODS)
    router.handle(method, async (input) => (await container.core()).request(method, input))
  const removals = new Cancellations()
  router.handle('fs.remove', (input) =>
    removals.run(input.workId, async (signal) => (await container.core()).request('fs.remove', input, { signal })),
  )
  router.handle('files.stopRemoving', ({ workId }) => removals.cancel(workId))

  const channelOf = (sftpId: string) => sessionLayer.live?.sftps.list().find((open) => open.sftpId === sftpId)
  router.handle('sftp.readText', async ({ sftpId, path }) => {
    const machine = channelOf(sftpId)?.machine ?? []
    const { text, size } = await readText(await container.core(), sftpId, path)
    return { text, size, machine }
  })
  /**
   * The running saves, by machine and path; of each file the latest. Of two windows that save a file at once, the second
   * must find what the first has written.
   */
  const saves = new Map<string, Promise<unknown>>()
  /** The last save of each file, by window, if it has failed: the next one replaces what it has left on the host. */
  const unfinished = new Map<string, { partName: string; text: string }>()
  // A window that closes during a save would leave a part of the new text beside the file.
  container.on('sftpClosing', () => waitForCleanup([...saves.values()]))
  router.handle('sftp.writeText', async ({ sftpId, path, text, machine, before }, { senderId }) => {
    const core = await container.core()
    // Without a channel, the core refuses.
    const channel = channelOf(sftpId)
    if (channel) assertSameMachine(channel.label, channel.machine, machine, 'file')
    const file = JSON.stringify([channel?.machine.at(-1), path])
    const save = Promise.allSettled([saves.get(file)]).then(async () => {
      const own = `${senderId} ${file}`
      const last = unfinished.get(own)
      const seen = before === undefined ? undefined : await expectText(core, sftpId, path, before, last?.text)
      const partName = last?.partName ?? `.velmarch-${newId()}.tmp`
      unfinished.set(own, { partName, text })
      const written = await writeText(core, sftpId, path, text, seen, partName)
      unfinished.delete(own)
      return written
    })
    saves.set(file, save)
    return save.finally(() => saves.get(file) === save && saves.delete(file))
  })

  router.handle('sftp.editInPlace', ({ sftpId, path, openWith }) => editInPlace.open(sftpId, path, openWith))

  router.handle('preview.open', async ({ target, path }, { senderId }) => {
    const pageSignal = sessionLayer.pageSignal(senderId)
    const preview = await filePreview.open(target, path, senderId)
    if (pageSignal.aborted) filePreview.close(preview.previewId)
    return preview
  })
  router.handle('preview.close', ({ previewId }) => filePreview.close(previewId))

  const trashOf = async (sftpId: string): Promise<SftpTrash> => {
    const core = await container.core()
    const { path: home } = await core.request('fs.home', { target: { kind: 'sftp', sftpId } })
    return new SftpTrash(core, sftpId, home)
  }
  router.handle('sftp.trash.move', async ({ sftpId, entries }) => ({
    moved: (await (await trashOf(sftpId)).move(entries)).length,
  }))
  router.handle('sftp.trash.list', async ({ sftpId }) => {
    const trash = await trashOf(sftpId)
    return { root: trash.root, items: await trash.list() }
  })
  router.handle('sftp.trash.restore', async ({ sftpId, item, dir }) => ({
    path: await (await trashOf(sftpId)).restore(item, dir),
  }))
  router.handle('sftp.trash.remove', async ({ sftpId, item }) => (await trashOf(sftpId)).remove(item))
  router.handle('sftp.trash.empty', async ({ sftpId }) => ({ count: await (await trashOf(sftpId)).empty() }))
}
