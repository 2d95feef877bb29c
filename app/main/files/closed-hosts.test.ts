/*
 * Interrupts a copy from a slow host, closes the channel it was reading from, and lets it go on by
 * one of two calls. The copy must then end well with the same content, and the server must be left
 * without child processes, which shows that the connection made for it was closed again.
 */
import { readFileSync, writeFileSync } from 'node:fs'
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
  // A retry is followed under the id it returns, a resumed copy under its old one.
  const goOn = async () => {
    if (way === 'retried') return (await invoke('xfer.retry', { xferId })).xferId
    await invoke('xfer.resume', { xferId })
    return xferId
  }
  await invoke(way === 'retried' ? 'xfer.cancel' : 'xfer.pause', { xferId })
  await invoke('sftp.close', { sftpId })
  line.open()

  await hasStatus(await goOn(), 'ok')
  // Compared to a boolean, so that a failure does not print 8,000,000 characters.
  expect(readFileSync(join(local, 'file'), 'utf8') === content).toBe(true)
  await eventually(() => server.children().length === 0)
})
