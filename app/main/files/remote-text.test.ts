/*
 * Checks, against SSH servers started for each test, that saving a text over SFTP leaves either
 * the complete old text or the complete new one, and refuses to overwrite what the person has not
 * seen. Saves go through `invoke`, while the results are read straight from the server's folder on
 * this computer. `before` is the text that the saver expects in the file; a save without it makes
 * no such demand. Folder listings show whether a temporary file was left behind.
 */
import { randomBytes } from 'node:crypto'
import { chmodSync, chownSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { containerWithHosts } from '../../../test/main/files.ts'
import { eventually } from '../../../test/core/sessions.ts'
import { makeFolder, startSshServer } from '../../../test/servers/sshd.ts'

test('if the disk of the host is full, the old text stays complete', async () => {
  // Caps each file that the server writes at 4096 bytes. With the signal ignored, going over the
  // cap is a write error and does not kill the server. The refused text has 27,000 bytes.
  const server = await startSshServer({
    sftp: 'env --ignore-signal=XFSZ prlimit --fsize=4096 /usr/lib/openssh/sftp-server',
  })
  onTestFinished(() => server.stop())
  const { invoke, addHost } = await containerWithHosts()
  const { sftpId } = await invoke('sftp.open', { hostId: await addHost(server) })
  const folder = makeFolder(server)
  const path = join(folder, 'notes')
  await invoke('sftp.writeText', { sftpId, path, text: 'old' })
  const expectRefusal = async () => {
    await expect(invoke('sftp.writeText', { sftpId, path, text: 'new'.repeat(9000) })).rejects.toThrow()
    expect([readdirSync(folder), readFileSync(path, 'utf8')]).toEqual([['notes'], 'old'])
  }
  await expectRefusal()

  // Includes a file of another user, which is written in place.
  if (process.getuid?.() !== 0) return
  // Giving a file to root needs root, hence the return above. Mode 666 still lets other users
  // write the content.
  chownSync(path, 0, 0)
  chmodSync(path, 0o666)
  await expectRefusal()
})

test('a file that was changed or removed since it was read is not overwritten unasked', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const { invoke, addHost } = await containerWithHosts()
  const { sftpId } = await invoke('sftp.open', { hostId: await addHost(server) })
  const path = join(makeFolder(server), 'notes')
  await invoke('sftp.writeText', { sftpId, path, text: 'ours' })
  await invoke('sftp.writeText', { sftpId, path, text: 'ours too', before: 'ours' })
  const save = () => invoke('sftp.writeText', { sftpId, path, text: 'ours again', before: 'ours too' })
  // Both expect "ours too". The first save turns it into "ours again", so the second must find a
  // change and not win silently.
  const atOnce = await Promise.allSettled([save(), save()])
  expect(atOnce).toMatchObject([{ status: 'fulfilled' }, { reason: { code: 'FILE_CHANGED' } }])
  // Other text, a byte that makes the file binary, and no file: each must be reported as a change,
  // not as an unreadable or missing file.
  for (const change of [() => writeFileSync(path, 'theirs'), () => writeFileSync(path, '\0'), () => rmSync(path)]) {
    change()
    await expect(save()).rejects.toMatchObject({ code: 'FILE_CHANGED' })
  }
})

test('a save is finished before its channel closes', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const { invoke, addSlowHost } = await containerWithHosts()
  const { hostId, line } = await addSlowHost(server)
  const { sftpId } = await invoke('sftp.open', { hostId })
  const folder = makeFolder(server)
  // Gives 1,000,000 hex digits, enough for the save to be under way when the channel is told to
  // close.
  const text = randomBytes(500_000).toString('hex')
  const saving = invoke('sftp.writeText', { sftpId, path: join(folder, 'notes'), text })
  // The second entry shows that the save has begun writing, so the close comes in the middle of
  // it.
  await eventually(() => readdirSync(folder).length === 2)
  const closing = invoke('sftp.close', { sftpId })
  line.open()
  await Promise.all([saving, closing])
  expect(readdirSync(folder)).toEqual(['notes'])
})

test("what a lost connection has left of a save is nobody else's change, and gone after the next one", async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const { invoke, addSlowHost } = await containerWithHosts()
  const { hostId, line } = await addSlowHost(server)
  const folder = makeFolder(server)
  const path = join(folder, 'notes')
  writeFileSync(path, 'old')
  chmodSync(path, 0o666)
  const save = async () => {
    const { sftpId } = await invoke('sftp.open', { hostId })
    // "é" takes two bytes in UTF-8, so this is 1,000,000 bytes, and a break can fall inside a
    // character.
    return invoke('sftp.writeText', { sftpId, path, text: 'é'.repeat(500_000), before: 'old' })
  }
  const saving = save()
  // The rejection may come before the expectation below is attached, and would then count as
  // unhandled. `saving` itself still rejects.
  saving.catch(() => {})
  await eventually(() => readdirSync(folder).length === 2)
  server.dropConnections()
  await expect(saving).rejects.toThrow()
  expect(readdirSync(folder)).toHaveLength(2)
  line.open()
  // Not a beginning of the text that was sent, so it counts as somebody else's change even after a
  // failed save.
  writeFileSync(path, 'theirs')
  await expect(save()).rejects.toMatchObject({ code: 'FILE_CHANGED' })
  // Three bytes are one "é" and half of the next: not valid UTF-8, but a beginning of what the
  // failed save sent. The next save must accept it although it is not "old".
  writeFileSync(path, Buffer.from('éé').subarray(0, 3))
  await save()
  expect([readdirSync(folder), statSync(path).size]).toEqual([['notes'], 1_000_000])
})

test('text is saved only to the machine that it came from, whatever its host has been edited to', async () => {
  const servers = await Promise.all([startSshServer(), startSshServer()])
  onTestFinished(async () => {
    await Promise.all(servers.map((server) => server.stop()))
  })
  const { invoke, addHost } = await containerWithHosts()
  const [first, other] = await Promise.all(
    servers.map(async (server) => invoke('sftp.open', { hostId: await addHost(server) })),
  )
  const path = join(makeFolder(servers[0]!), 'notes')
  await invoke('sftp.writeText', { sftpId: first!.sftpId, path, text: 'old' })
  const { machine } = await invoke('sftp.readText', { sftpId: first!.sftpId, path })
  // Path, text and `machine` are the same in both calls, so only the channel can make the
  // difference.
  const save = ({ sftpId } = first!) => invoke('sftp.writeText', { sftpId, path, text: 'new', machine, before: 'old' })
  await expect(save(other)).rejects.toMatchObject({ code: 'OTHER_MACHINE' })
  expect(readFileSync(path, 'utf8')).toBe('old')
  await save()
})
