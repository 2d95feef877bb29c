/*
 * Tests recursive removal and change of owner with root's rights against real SSH servers, while
 * other processes alter the same folder. One core and one server serve the whole run, but each
 * test gets a fresh `folder`. A test fills that folder directly on disk, opens an SFTP session
 * through `openTree`, sends the request through the core and then checks the disk again. Where
 * timing matters, it waits for a first sign of progress before it interferes.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, renameSync, statSync, symlinkSync, watch } from 'node:fs'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished } from 'vitest'
import type { CoreClient } from '#rpc/client'
import type { FsTarget } from '#rpc/types'
import { connectTo, startCore } from '../../test/core/core.ts'
import { eventually } from '../../test/core/sessions.ts'
import { homeOf, makeFolder, type SshServer, startSshServer, TEST_PASSWORD } from '../../test/servers/sshd.ts'
import { asRoot } from '../../test/system/as-root.ts'
import { descendants } from '../../test/system/processes.ts'

let core: CoreClient
let server: SshServer
let folder: string
beforeAll(async () => {
  ;[core, server] = await Promise.all([startCore(), startSshServer({ sudo: 'ALL' })])
})
beforeEach(() => void (folder = makeFolder(server)))
afterAll(async () => {
  core.close()
  await server.stop()
})

interface Tree {
  target: FsTarget
  path: string
  recursive: true
}

/** The folder "tree" with root's rights. */
async function openTree(login: 'sudo' | 'root' = 'sudo', on = server): Promise<Tree> {
  // Only a path is built here, so a test may create "tree" before or after this call.
  const connId = await connectTo(core, login === 'sudo' ? on : { ...on, username: 'root' })
  const sudo = login === 'sudo' ? { password: TEST_PASSWORD } : undefined
  const { sftpId } = await core.methods['sftp.open']({ connId, sudo })
  return { target: { kind: 'sftp', sftpId }, path: `${folder}/tree`, recursive: true }
}

const prepare = (script: string): void => void execFileSync('bash', ['-ec', script], { cwd: folder })
const remove = (tree: Tree): Promise<unknown> => core.methods['fs.remove'](tree)
const giveAway = (tree: Tree): Promise<unknown> => core.methods['fs.chown']({ ...tree, uid: 1 })

asRoot.for([
  ['sudo', 'remove', remove],
  ['root', 'remove', remove],
  ['sudo', 'give away', giveAway],
  ['root', 'give away', giveAway],
] as const)('a link put into a folder that %s is about to %s leads nowhere', async ([login, , change]) => {
  // Both folders hold the same 9000 names, so a command that followed the link would find a match
  // in "kept" for each file.
  prepare('mkdir -p tree/sub kept; touch {tree/sub,kept}/{1..9000}')
  const tree = await openTree(login)
  const watcher = watch(`${tree.path}/sub`)
  // The swap may make the request fail, which is allowed: only the state of "kept" counts.
  const changing = change(tree).catch(() => {})
  // The watcher's "change" event also fires for deletions. It shows that work inside "sub" has
  // begun, so the swap hits a command that is already there.
  await once(watcher, 'change')
  watcher.close()
  try {
    renameSync(`${tree.path}/sub`, `${folder}/sub`)
    symlinkSync('../kept', `${tree.path}/sub`)
  } catch {
    // On a busy machine, this may come too late.
  }
  await changing
  const kept = readdirSync(`${folder}/kept`).map((name) => statSync(`${folder}/kept/${name}`).uid)
  // A removal would lower the count of 9000, and giving away would raise the highest owner from 0
  // to 1.
  expect([kept.length, Math.max(...kept)]).toEqual([9000, 0])
})

asRoot(
  'whatever their names are, root changes the owners of all files, and is told which it cannot remove',
  async () => {
    const tree = await openTree()
    // This makes two nested folders, the outer one with a dash, quotes, a line break and a
    // parenthesis in its name.
    const busy = `${tree.path}/-rf "a"\n. (/busy`
    execFileSync('mkdir', ['-p', busy])
    symlinkSync('/etc', `${tree.path}/link`)
    expect(await core.methods['fs.chown']({ ...tree, gid: 1 })).toEqual({ changed: 3 })
    expect(statSync(busy)).toMatchObject({ uid: 0, gid: 1 })
    // Not even root can delete a mount point, so removal fails at exactly this path.
    execFileSync('mount', ['-t', 'tmpfs', 'tmpfs', busy])
    try {
      await expect(core.methods['fs.remove'](tree)).rejects.toMatchObject({
        message: expect.stringContaining('resource busy'),
        details: { path: busy },
      })
    } finally {
      execFileSync('umount', [busy])
    }
    // Some may be gone since the first attempt.
    const left = execFileSync('find', [tree.path, '-printf', '.']).length
    // `find` printed one dot per entry, "tree" included, so line breaks in names do not distort
    // the count.
    expect(await core.methods['fs.remove'](tree)).toEqual({ removed: left })
    expect(existsSync(tree.path)).toBe(false)
  },
)

asRoot('root removes a folder in which others are deleting, too', async () => {
  prepare('mkdir -p tree/{a..z}; touch tree/{a..z}/{1..400}')
  const tree = await openTree()
  const watcher = watch(tree.path)
  const removing = remove(tree)
  await once(watcher, 'change')
  watcher.close()
  // This blocks the test process but not the removal, which runs in processes of its own. "tree"
  // itself is left for root to remove.
  prepare('rm -rf tree/*')
  await removing
  expect(existsSync(tree.path)).toBe(false)
})

asRoot('root can stop removing a folder', async () => {
  prepare('mkdir tree; seq 60000 | (cd tree; xargs touch)')
  const tree = await openTree()
  const stop = new AbortController()
  const removing = core.request('fs.remove', tree, { signal: stop.signal })
  // Aborting earlier could stop the request before anything was deleted.
  await eventually(() => readdirSync(tree.path).length < 60_000)
  stop.abort()
  await expect(removing).rejects.toThrow()
  // A rejected request does not prove that the command ended. Its command line contains the
  // folder's path, so it is looked for among the descendants of this process.
  await eventually(() => !descendants(process.pid).some(({ line }) => line.includes(folder)))
  expect(readdirSync(tree.path).length).toBeGreaterThan(0)
})

asRoot('a login script does not lead root to another folder of the same name', async () => {
  const tree = await openTree()
  const home = homeOf(server)
  // The relative path "tree" now means one folder to a login shell and another to SFTP, which
  // starts in the home folder. `RootShell` declines relative paths, so the one in the home folder
  // must go.
  prepare(`mkdir tree ${home}/tree; echo cd ${folder} > ${home}/.bashrc`)
  await remove({ ...tree, path: 'tree' })
  expect([existsSync(tree.path), existsSync(`${home}/tree`)]).toEqual([true, false])
})

// The limit is shorter than the wait for a shell that does not start.
asRoot('where each command starts an SFTP server, root uses only that', { timeout: 15_000 }, async () => {
  const forced = await startSshServer({ config: ['ForceCommand exec /usr/lib/openssh/sftp-server'] })
  onTestFinished(forced.stop)
  prepare('mkdir -p tree/sub')
  const tree = await openTree('root', forced)
  // The ready mark does not come, so `RootShell` steps aside and the two folders are removed
  // without it.
  expect(await core.methods['fs.remove'](tree)).toEqual({ removed: 2 })
})
