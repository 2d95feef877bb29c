import { execFileSync } from 'node:child_process'
import { readdirSync, renameSync, statSync, symlinkSync } from 'node:fs'
import { afterAll, beforeAll, beforeEach, expect } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { FsTarget } from '#rpc/types'
import { connectTo, startCore } from '../../test/core/core.ts'
import { eventually } from '../../test/core/sessions.ts'
import { makeFolder, type SshServer, startSshServer, TEST_PASSWORD } from '../../test/servers/sshd.ts'
import { asRoot } from '../../test/system/as-root.ts'
import { descendants } from '../../test/system/processes.ts'

let core: CoreClient
let server: SshServer
let folder: string
let tree: { target: FsTarget; path: string; recursive: true }
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer({ sudo: 'ALL' })])
})
beforeEach(async () => {
  folder = makeFolder(server)
  const connId = await connectTo(core, server)
  const { sftpId } = await core.methods['sftp.open']({ connId, sudo: { password: TEST_PASSWORD } })
  tree = { target: { kind: 'sftp', sftpId }, path: `${folder}/tree`, recursive: true }
})
afterAll(async () => {
  core.close()
  await server.stop()
})

const prepare = (script: string): void => void execFileSync('bash', ['-ec', script], { cwd: folder })

asRoot.for([
  ['removes', () => core.methods['fs.remove'](tree), (path: string) => readdirSync(path).length < 5000],
  ['gives away', () => core.methods['fs.chown']({ ...tree, uid: 1 }), (path: string) => ownersIn(path).has(1)],
] as const)('while root %s a folder, a link that is put in place of another in it leads nowhere', async (each) => {
  const [, change, hasBegun] = each
  prepare('mkdir -p tree/sub kept; touch {tree/sub,kept}/{1..5000}')
  const changing = change().catch(() => {})
  await eventually(() => hasBegun(`${folder}/tree/sub`))
  renameSync(`${folder}/tree/sub`, `${folder}/sub`)
  symlinkSync('../kept', `${folder}/tree/sub`)
  await changing
  expect([readdirSync(`${folder}/kept`).length, ownersIn(`${folder}/kept`)]).toEqual([5000, new Set([0])])
})

const ownersIn = (path: string): Set<number> =>
  new Set(readdirSync(path).map((name) => statSync(`${path}/${name}`).uid))

asRoot(
  'whatever their names are, root changes the owners of all files, and is told which it cannot remove',
  async () => {
    const busy = `${tree.path}/-rf "a"\n. (/busy`
    execFileSync('mkdir', ['-p', busy])
    symlinkSync('/etc', `${tree.path}/link`)
    expect(await core.methods['fs.chown']({ ...tree, gid: 1 })).toEqual({ changed: 3 })
    expect(statSync(busy)).toMatchObject({ uid: 0, gid: 1 })
    execFileSync('mount', ['-t', 'tmpfs', 'tmpfs', busy])
    try {
      await expect(core.methods['fs.remove'](tree)).rejects.toMatchObject({
        message: expect.stringContaining('resource busy'),
        details: { path: busy },
      })
    } finally {
      execFileSync('umount', [busy])
    }
    expect(await core.methods['fs.remove'](tree)).toEqual({ removed: 4 })
  },
)

asRoot('root can stop removing a folder', async () => {
  prepare('mkdir tree; seq 60000 | (cd tree; xargs touch)')
  const stop = new AbortController()
  const removing = core.request('fs.remove', tree, { signal: stop.signal })
  await eventually(() => readdirSync(tree.path).length < 60_000)
  stop.abort()
  await expect(removing).rejects.toThrow()
  await eventually(() => !descendants(process.pid).some(({ line }) => line.includes(folder)))
  expect(readdirSync(tree.path).length).toBeGreaterThan(0)
})
