/*
 * Checks that copies cut short by a cancel, a pause or the end of the application can go on after
 * their SFTP channel is closed. Each test starts copies on a slow host, interrupts them, and only
 * then lets the line run freely. Going on has to open a channel of its own, and the server's list
 * of children must be empty at the end, which shows that the channel was closed again.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../../test/core/sessions.ts'
import { containerWithHosts } from '../../../test/main/files.ts'
import { makeFolder, startSshServer } from '../../../test/servers/sshd.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

test.each(['retried', 'resumed'])('a copy is %s on a new connection, which is closed at its end', async (way) => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const { invoke, addSlowHost } = await containerWithHosts()
  const [remote, local] = [makeFolder(server), temporaryFolder()]
  // 8 MB, so that the copy is still running when it is stopped.
  const content = 'content\n'.repeat(1_000_000)
  writeFileSync(join(remote, 'file'), content)
  const { hostId, line } = await addSlowHost(server)
  const { sftpId } = await invoke('sftp.open', { hostId })
  const { xferId } = await invoke('xfer.start', {
    src: { target: { kind: 'sftp', sftpId }, paths: [join(remote, 'file')] },
    dst: { target: { kind: 'local' }, dir: local },
    conflict: 'replace',
  })
  const hasStatus = (id: string, status: string) =>
    eventually(async () => (await invoke('xfer.get', { xferId: id }))?.status === status)
  // The id to wait for differs: a retry answers with one, while a resumed copy keeps its own.
  const goOn = async () => {
    if (way === 'retried') return (await invoke('xfer.retry', { xferId })).xferId
    await invoke('xfer.resume', { xferId })
    return xferId
  }
  await invoke(way === 'retried' ? 'xfer.cancel' : 'xfer.pause', { xferId })
  await invoke('sftp.close', { sftpId })
  line.open()

  await hasStatus(await goOn(), 'ok')
  // Comparing first keeps a failure from printing two texts of 8 MB.
  expect(readFileSync(join(local, 'file'), 'utf8') === content).toBe(true)
  // Channels are closed without anybody waiting for it, so this may come shortly after the status.
  await eventually(() => server.children().length === 0)
})

test('what an earlier run of the application left unfinished goes on, or is deleted, though its host is closed', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const dir = temporaryFolder()
  const first = await containerWithHosts({ dir })
  const [remote, local] = [makeFolder(server), temporaryFolder()]
  const { hostId, line } = await first.addSlowHost(server)
  const { sftpId } = await first.invoke('sftp.open', { hostId })
  for (const [index, name] of ['one', 'two', 'three'].entries()) {
    // 8, 16 and 24 MB: the third outlasts the first, so closing the channel along with the first
    // would break it.
    writeFileSync(join(local, name), 'content\n'.repeat(1_000_000 * (index + 1)))
    const src = { target: { kind: 'local' as const }, paths: [join(local, name)] }
    const dst = { target: { kind: 'sftp' as const, sftpId }, dir: remote }
    const { xferId } = await first.invoke('xfer.start', { src, dst, conflict: 'replace' })
    // Some bytes must have arrived, or there would be nothing half done to find later.
    await first.until('xfer.progress', (note) => note.xferId === xferId && note.bytesDone > 0)
  }
  await first.close()

  // The same `dir` is what lets this second run find the copies of the first.
  const { invoke } = await containerWithHosts({ dir })
  const [one, two, three] = await invoke('xfer.unfinished.list')
  await invoke('xfer.unfinished.discard', { id: two!.id, connect: true })
  const resume = (id: string) => invoke('xfer.unfinished.resume', { id, connect: true })
  // The second one uses the channel of the first, and needs it for longer.
  const resumed = [await resume(one!.id), await resume(three!.id)]
  line.open()
  for (const { xferId } of resumed)
    await eventually(async () => (await invoke('xfer.get', { xferId }))?.status === 'ok')
  expect([readdirSync(remote).toSorted(), await invoke('xfer.unfinished.list')]).toEqual([['one', 'three'], []])
  await eventually(() => server.children().length === 0)
})
