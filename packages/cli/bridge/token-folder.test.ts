/*
 * Tests the folder that a token's file copies are confined to: which places cannot be chosen, what
 * preparing a folder changes or refuses, and which paths in it may be used later. The first test
 * only compares path strings, so it covers several platforms on any system. The others create real
 * files, links and modes in temporary folders, and their steps build on each other, so their order
 * matters.
 */
import { chmodSync, linkSync, mkdirSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { checkDownloadTarget, checkUploadSource } from './copy-paths.ts'
import { forbiddenTokenFolder, prepareTokenFolder } from './token-folder.ts'

const HOME_OR_ABOVE = 'the home folder or a folder above it'

// `/data/config` is only forbidden because the environment names it. `..files` is an ordinary name
// that begins with two dots, and must not be taken for a parent folder. Hidden folders are only
// refused within the home folder, so `/srv/.files` is allowed. On macOS the case of letters makes
// no difference, but the message shows the place as the code spells it.
test.each([
  ['linux', '/', HOME_OR_ABOVE],
  ['linux', '/home/ann/', HOME_OR_ABOVE],
  ['linux', '/home/ann/.ssh/keys', '/home/ann/.ssh or a folder in it (programs read files there)'],
  ['linux', '/data/config/x', '/data/config or a folder in it (programs read files there)'],
  ['linux', '/home/ann/work/.git', 'a hidden folder in the home folder'],
  ['linux', '/home/ann/..files', 'a hidden folder in the home folder'],
  ['linux', '/srv/.files', undefined],
  ['linux', '/home/ann/Downloads/Velmarch', undefined],
  ['darwin', '/HOME/Ann/library/x', '/home/ann/Library or a folder in it (programs read files there)'],
])('on %s, %s is forbidden as %j', (platform, path, why) => {
  const place = { home: '/home/ann', platform, env: { XDG_CONFIG_HOME: '/data/config' } }
  // Cuts the reason out of the message. An allowed path gives no error, so nothing matches and
  // `told` is undefined, as its row expects.
  const [, told] = /cannot be (.*): choose/.exec(forbiddenTokenFolder(path, place)?.message ?? '') ?? []
  expect(told).toBe(why)
})

test("a token's folder must be new, empty or known, and private to this user", async () => {
  const home = join(temporaryFolder(), 'home')
  // `known` is really below `disk`, but `prepare` names it through the link `Downloads`. It is
  // only recognized because real paths are compared.
  const [files, ssh, known] = [join(home, 'files'), join(home, '.ssh'), join(home, 'disk/known')]
  for (const folder of [files, ssh, known]) mkdirSync(folder, { recursive: true, mode: 0o755 })
  symlinkSync(join(home, 'disk'), join(home, 'Downloads'))
  const prepare = (path: string) =>
    prepareTokenFolder(path, { home, platform: process.platform, env: {}, known: [join(home, 'Downloads/known')] })

  // The folder was made with mode 0755. As it is empty, preparing it closes it to others.
  expect([await prepare(files), statSync(files).mode & 0o777]).toEqual([files, 0o700])
  expect(await prepare(join(home, 'a/b'))).toBe(join(home, 'a/b'))
  // With a file in it, `files` is refused as unknown. `known` may have files, but its mode is not
  // corrected silently: it is refused until it is 0700 again.
  for (const folder of [files, known]) writeFileSync(join(folder, 'old'), '')
  await expect(prepare(files)).rejects.toThrow('has files in it')
  await expect(prepare(known)).rejects.toThrow('no longer has mode 0700')
  chmodSync(known, 0o700)
  expect(await prepare(known)).toBe(known)

  // The given path looks harmless, and only its target is below `.ssh`. The last folder does not
  // exist yet, so its real path has to be built from its parent.
  symlinkSync(ssh, join(home, 'innocent'))
  await expect(prepare(join(home, 'innocent/new'))).rejects.toThrow('programs read files there')
  // The target would be an allowed place, but the chosen folder itself must not be a link.
  symlinkSync(files, join(home, 'link'))
  await expect(prepare(join(home, 'link'))).rejects.toThrow('choose the folder itself')
})

test("no symbolic link, hard link or parent path leads out of a token's folder", async () => {
  const outside = temporaryFolder()
  const root = join(outside, 'root')
  for (const folder of ['root/sub', 'root/.hidden', 'else']) mkdirSync(join(outside, folder), { recursive: true })
  // The checks below require mode 0700, as the end of this test shows.
  chmodSync(root, 0o700)
  for (const file of ['secret', 'root/own', 'root/sub/own']) writeFileSync(join(outside, file), '')
  // A hard link has no target path that could be compared, so only the number of links reveals it.
  linkSync(join(outside, 'secret'), join(root, 'hard'))
  symlinkSync(join(outside, 'secret'), join(root, 'soft'))
  symlinkSync(outside, join(root, 'way'))

  expect(await checkUploadSource(root, join(root, 'sub/own'))).toBe(join(root, 'sub/own'))
  expect(await checkDownloadTarget(root, join(root, 'sub'), 'new')).toBe(join(root, 'sub/new'))
  // Each check is a function, so that it starts in the loop and not while the list is built. The
  // path with `..` is a template, because `join` would resolve it. The backslash is refused on
  // other systems too. The last two pass `win32` themselves, so the Windows rules are tested
  // everywhere.
  const refused = [
    [() => checkUploadSource(root, join(root, 'hard')), 'more than one hard link'],
    [() => checkUploadSource(root, join(root, 'soft')), 'is a symbolic link'],
    [() => checkUploadSource(root, join(root, 'way/secret')), 'is a symbolic link'],
    [() => checkUploadSource(root, `${root}/sub/../../secret`), 'cannot contain . or ..'],
    [() => checkUploadSource(root, join(outside, 'secret')), 'is outside'],
    [() => checkUploadSource(root, join(root, '.hidden/x')), 'start with a dot'],
    [() => checkDownloadTarget(root, join(outside, 'else'), 'new'), 'is outside'],
    [() => checkDownloadTarget(root, root, '.bashrc'), 'start with a dot'],
    [() => checkDownloadTarget(root, root, 'soft'), 'cannot be written to'],
    [() => checkDownloadTarget(root, root, 'sub'), 'is not a file'],
    [() => checkDownloadTarget(root, root, '..\\x'), 'contain a slash'],
    [() => checkDownloadTarget(root, join(root, 'none'), 'new'), 'does not exist'],
    [() => checkDownloadTarget(root, root, 'file:stream', 'win32'), 'Windows does not allow'],
    [() => checkDownloadTarget(root, root, 'NUL.txt', 'win32'), 'Windows does not allow'],
  ] as const
  for (const [check, message] of refused)
    await expect(check()).rejects.toMatchObject({ code: 'FORBIDDEN', message: expect.stringContaining(message) })

  // The folder is checked again at each use: here its mode has changed, then a link takes its
  // place, and at last it is gone.
  chmodSync(root, 0o755)
  await expect(checkUploadSource(root, join(root, 'own'))).rejects.toThrow('no longer has mode 0700')
  chmodSync(root, 0o700)
  renameSync(root, join(outside, 'moved'))
  // The link leads to the same files with the right mode, and is still refused.
  symlinkSync(join(outside, 'moved'), root)
  await expect(checkUploadSource(root, join(root, 'own'))).rejects.toThrow('no longer a folder')
  rmSync(root)
  await expect(checkUploadSource(root, join(root, 'own'))).rejects.toThrow('no longer exists')
})
