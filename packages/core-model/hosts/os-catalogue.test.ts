/*
 * Checks how reported system names and architectures turn into what is displayed, including blank
 * input, aliases, unknown systems and names that objects inherit.
 */
import { expect, test } from 'vitest'
import { canonicalOsId, normalizeArch, resolveOs } from './os-catalogue.ts'

test.each([
  [null, null],
  [{ osId: ' ' }, null],
  [
    { osId: 'Ubuntu', osVersion: '24.04' },
    { id: 'ubuntu', label: 'Ubuntu 24.04', known: true, overridden: false },
  ],
  [
    { osId: 'ubuntu', osVersion: '24.04', osOverride: ' MacOS ' },
    { id: 'darwin', label: 'macOS', version: null, overridden: true },
  ],
  [
    { osId: 'Ubuntu', osVersion: '24.04', osOverride: 'ubuntu' },
    { label: 'Ubuntu 24.04', overridden: true },
  ],
  [
    { osId: 'pve', osOverride: 'nothing known' },
    { id: 'proxmox', overridden: false },
  ],
  [
    { osId: 'MyOS', osLike: 'debian', osName: 'My OS', osVersion: ' ' },
    { id: 'MyOS', known: false, name: 'My OS', label: 'My OS', family: 'linux', icon: 'debian' },
  ],
  [{ osId: 'GhostBSD' }, { id: 'GhostBSD', name: 'GhostBSD', family: 'bsd', icon: 'terminal' }],
  [{ osId: 'constructor' }, { id: 'constructor', known: false, family: 'linux', icon: 'linux' }],
])('%j is shown as %j', (host, shown) => {
  const os = resolveOs(host)
  // A row lists just the fields that matter to it: toMatchObject ignores the others, so a row
  // without a version asserts nothing about it.
  if (shown) expect(os).toMatchObject(shown)
  else expect(os).toBeNull()
})

test('names of inherited properties are not valid ids', () => expect(canonicalOsId('toString')).toBeNull())

// The 33 letters are one more than normalizeArch accepts, and the space in 'x86 64' is outside its
// allowed characters. 'mips64' has no rule of its own and passes unchanged.
test.each([
  [' AMD64 ', 'x86_64'],
  ['x86', 'i686'],
  ['armv7l', 'armv7'],
  ['aarch64', 'arm64'],
  ['mips64', 'mips64'],
  ['x86 64', null],
  ['a'.repeat(33), null],
  [null, null],
])('architecture %j is %s', (raw, arch) => expect(normalizeArch(raw)).toBe(arch))
