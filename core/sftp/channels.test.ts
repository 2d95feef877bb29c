/*
 * Opens SFTP channels to SSH servers set up in different ways, and works with files through them.
 * The tests share one core, while each server belongs to one test and stops with it. The usual
 * path is to connect, open a channel and use its id as the target of file requests. Where opening
 * must fail, closing the connection afterwards shows that no channel still holds it.
 */
import { readFileSync, statSync } from 'node:fs'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { connectTo, filesOf, startCore } from '../../test/core/core.ts'
import {
  makeFolder,
  type SshServer,
  type SshServerOptions,
  startSshServer,
  TEST_PASSWORD,
} from '../../test/servers/sshd.ts'
import { asRoot } from '../../test/system/as-root.ts'

const PROGRAM = '/usr/lib/openssh/sftp-server'

let core: CoreClient
beforeAll(async () => void (core = await startCore()))
afterAll(() => core.close())

/**
 * `onTestFinished` ties the server to the running test, so call this only from within one, and not
 * from concurrent tests.
 */
async function serverWith(options?: SshServerOptions): Promise<SshServer> {
  const server = await startSshServer(options)
  onTestFinished(() => server.stop())
  return server
}

test('an open channel keeps its connection from being closed', async () => {
  const connId = await connectTo(core, await serverWith())
  const { sftpId, home } = await core.methods['sftp.open']({ connId })
  const target = { kind: 'sftp', sftpId } as const
  expect(await core.methods['fs.list']({ target, path: '~' })).toMatchObject({ path: home })
  await expect(core.methods['fs.list']({ target, path: '/root' })).rejects.toMatchObject({
    code: 'SFTP_PERMISSION_DENIED',
  })
  // The channel still counts as a user of the connection; once it is closed, the same request
  // succeeds.
  await expect(core.methods['conn.close']({ connId })).rejects.toMatchObject({ code: 'IN_USE' })
  await core.methods['sftp.close']({ sftpId })
  await core.methods['conn.close']({ connId })
  await expect(core.methods['fs.home']({ target })).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

// The transport is not checked: `openSftp` tries the subsystem, then a command, then plain shell
// commands, and any of them may serve the files.
test.each([
  ['is not configured', false],
  ['is missing', '/nowhere/sftp-server'],
  ['comes after a greeting of the login script', `echo Welcome; ${PROGRAM}`],
] as const)('files are reached where the subsystem %s', async (_, sftp) => {
  const target = await filesOf(core, await serverWith({ sftp }))
  expect(await core.methods['fs.stat']({ target, path: '/etc' })).toMatchObject({ entry: { type: 'dir' } })
})

test('a host without file access is reported, and no channel stays open', async () => {
  const connId = await connectTo(core, await serverWith({ config: ['ForceCommand echo This is a router'] }))
  await expect(core.methods['sftp.open']({ connId })).rejects.toMatchObject({ code: 'SFTP_UNAVAILABLE' })
  await core.methods['conn.close']({ connId })
})

// Without posix-rename, the plain SFTP rename refuses an existing target, so replacing takes
// another route. Each file holds its own path, which shows whose content is left under `old`.
test('a file is also replaced on a server without extensions', async () => {
  const server = await serverWith({ sftp: `${PROGRAM} -P posix-rename,limits` })
  const [target, folder] = [await filesOf(core, server), makeFolder(server)]
  const [from, to] = [`${folder}/new`, `${folder}/old`]
  for (const path of [from, to])
    await core.methods['fs.writeFile']({ target, path, data: btoa(path), overwrite: false })
  await core.methods['fs.rename']({ target, from, to, overwrite: true })
  // Renaming a file onto itself may fail or not, but it must not lose the file.
  await core.methods['fs.rename']({ target, from: to, to, overwrite: true }).catch(() => {})
  expect((await core.methods['fs.list']({ target, path: folder })).entries).toMatchObject([{ name: 'old' }])
  expect(readFileSync(to, 'utf8')).toBe(from)
})

// Each row is a sudo rule, the password given and the expected failure; without a failure, the
// channel must open as root.
asRoot.concurrent.for([
  ['ALL', TEST_PASSWORD, undefined],
  [`NOPASSWD: ${PROGRAM}`, undefined, undefined],
  ['ALL', undefined, 'password-required'],
  ['ALL', 'mistyped', 'wrong-password'],
  ['/bin/true', TEST_PASSWORD, 'not-allowed'],
  ['ALL\nDefaults:USER requiretty', TEST_PASSWORD, 'needs-tty'],
] as const)('as root with the rule %j and the password %j', async ([rule, password, failure], { onTestFinished }) => {
  const server = await startSshServer({ sudo: rule })
  onTestFinished(() => server.stop())
  const connId = await connectTo(core, server)
  const opening = core.methods['sftp.open']({ connId, sudo: { password } })
  if (failure) {
    await expect(opening).rejects.toMatchObject({ details: { sudo: failure } })
    await core.methods['conn.close']({ connId })
    return
  }
  const { sftpId, asRoot } = await opening
  const path = `${server.folder}/made`
  const target = { kind: 'sftp', sftpId } as const
  await core.methods['fs.mkdir']({ target, path })
  // The owner 0 proves root's rights on disk, beyond what the reply claims.
  expect([asRoot, statSync(path).uid]).toEqual([true, 0])
  expect(await core.methods['fs.remove']({ target, path, recursive: true })).toEqual({ removed: 1 })
})
