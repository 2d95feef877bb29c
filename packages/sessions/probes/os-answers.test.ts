/*
 * Checks how probe output and SSH banners are turned into a system, a version and a login shell.
 * Most cases build the output from a few sections and leave the others empty, so each row shows
 * just the answers that decide it. One test runs the real probe in the local `sh`, which ties the
 * parser to the script that it depends on.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { loginShellFromProbe, parsePosixProbe, parseWindowsProbe } from './os-answers.ts'
import { bannerHint, POSIX_PROBE, POSIX_SECTIONS } from './os-probes.ts'

type Answers = Partial<typeof POSIX_SECTIONS>
const DEBIAN = 'PRETTY_NAME="Debian GNU/Linux 12 (bookworm)"\nVERSION_ID="12"\nID=debian'

/**
 * Writes every section in the order of `POSIX_SECTIONS`, even the empty ones, because
 * `loginShellFromProbe` accepts nothing less. The `\r\n` imitates a host that ends its lines that
 * way.
 */
const output = (answers: Answers) =>
  Object.keys(POSIX_SECTIONS)
    .map((name) => `\r\n@${name}\r\n${Object(answers)[name] ?? ''}`)
    .join('')

// A row without a third value expects no version. For `archarm` the text `$(reboot)` does not have
// the form of a version and is left out. With the mark `ha` on Alpine, 3.19.0 would be the version
// of the base system, so `haos` comes without one. `AIX 3 7` prints the release before the
// version, hence 7.3.
test.each<[Answers, string | undefined, string?]>([
  [{ os: DEBIAN, marks: 'rpi' }, 'raspbian', '12'],
  [{ os: DEBIAN, marks: 'vyatta' }, 'edgeos'],
  [{ os: DEBIAN, marks: 'unifi' }, 'unifi'],
  [{ os: DEBIAN, pve: 'pve-manager/8.1.4/ec5affc9e41f1d79 (running kernel: 6.5.11-8-pve)' }, 'proxmox', '8.1.4'],
  [{ os: DEBIAN, marks: 'truenas', version: '23.10.1', uname: 'Linux 6.1.63' }, 'truenas-scale', '23.10.1'],
  [{ version: 'TrueNAS-13.0-U6.1 (3f5e)', uname: 'FreeBSD 13.1-RELEASE-p9' }, 'truenas-core', '13.0-U6.1'],
  [{ os: 'ID=fedora\nVARIANT_ID=CoreOS\nVERSION_ID=39' }, 'coreos', '39'],
  [{ os: `ID='archarm'\nVERSION_ID="$(reboot)"` }, 'arch'],
  [{ os: 'ID=alpine\nVERSION_ID=3.19.0', marks: 'ha' }, 'haos'],
  [{ os: 'ID=haos\nVERSION_ID=11.4', marks: 'ha' }, 'haos', '11.4'],
  [{ unraid: 'version="6.12.6"' }, 'unraid', '6.12.6'],
  [{ synology: 'majorversion="7"\nproductversion="7.2.1"' }, 'dsm', '7.2.1'],
  [{ qnap: 'Version = 5.1.4' }, 'qts', '5.1.4'],
  [{ opnsense: '{\n "product_abi": "24.1",\n "product_version": "24.1.2_1",\n "pro' }, 'opnsense', '24.1.2_1'],
  [{ marks: 'pfsense', version: '2.7.2-RELEASE' }, 'pfsense', '2.7.2'],
  [{ ddwrt: 'DD-WRT v3.0-r44715 std (c) 2020' }, 'ddwrt', '3.0-r44715'],
  [{ eos: 'Arista Networks EOS 4.31.1F' }, 'arista-eos', '4.31.1F'],
  [{ os: 'ID=not an id', uname: 'Linux 5.10', kernel: 'Android' }, 'android'],
  [{ uname: 'Darwin 23.2.0 Darwin Kernel Version 23.2.0', mac: '14.2.1' }, 'darwin', '14.2.1'],
  [{ uname: 'FreeBSD 14.0-RELEASE FreeBSD 14.0-RELEASE GENERIC' }, 'freebsd', '14.0'],
  [{ uname: 'SunOS 5.11 omnios-r151046-af54a9d8ce' }, 'omnios', 'r151046'],
  [{ uname: 'SunOS 5.11 joyent_20240111T002438Z' }, 'illumos'],
  [{ uname: 'SunOS 5.11 11.4.42.111.0' }, 'solaris', '11.4'],
  [{ uname: 'SunOS 5.10 Generic_150400-59' }, 'solaris', '10'],
  [{ uname: 'AIX 3 7' }, 'aix', '7.3'],
  [{ uname: 'HP-UX B.11.31 U' }, 'hpux', '11.31'],
  [{ uname: 'VMkernel 8.0.2 #1 SMP Release build-22380479' }, 'esxi', '8.0.2'],
  [{ uname: 'Plan9 4' }, undefined],
])('%j is %s %s', (answers, osId, osVersion) => {
  // `toEqual` ignores properties that are undefined, so neither a missing version nor the missing
  // architecture has to be spelled out.
  expect(parsePosixProbe(output(answers))).toEqual(osId ? { osId, osVersion } : null)
})

test('a system that is not in the catalogue keeps its own name', () => {
  const os = 'NAME="My Linux"\nID=mylinux\nID_LIKE="unheard ubuntu debian"'
  const found = { osId: 'mylinux', osLike: 'ubuntu', osName: 'My Linux', osArch: 'arm64' }
  // `unheard` is not in the catalogue, so the next entry of `ID_LIKE` becomes `osLike`.
  expect(parsePosixProbe(output({ os, arch: 'aarch64' }))).toEqual(found)
})

test.each([
  ['/usr/bin/fish', 'fish'],
  ['/bin/tcsh', 'posix'],
  ['/usr/bin/nu', null],
  ['bash', null],
  ['/bin/bash\n@shell\n/bin/bash', null],
])('the login shell %j is %s', (shell, kind) => {
  expect(loginShellFromProbe(output({ os: DEBIAN, shell }))).toBe(kind)
})

test('a marker is found after a file without a final line break', () => {
  const file = join(temporaryFolder(), 'version')
  // Without a line break at the end, the next marker would stick to `1.0` if the probe did not
  // start a new line itself.
  writeFileSync(file, '1.0')
  const probe = POSIX_PROBE.replace('/etc/version', file)
  // A fixed `SHELL` makes the result independent of the user who runs the test.
  const env = { ...process.env, SHELL: '/bin/bash' }
  // A shell is returned only if all sections arrive in order and the local system is recognized,
  // so this one value covers the whole output.
  expect(loginShellFromProbe(execFileSync('sh', ['-c', probe], { env, encoding: 'utf8' }))).toBe('posix')
})

// The first two rows sit on either side of build 22000, and both name Windows 10 as the product.
// The server has a higher build still, yet must not become Windows 11.
test.each([
  ['Windows 10 Pro', 22_000, 'windows', '11'],
  ['Windows 10 Pro', 21_999, 'windows', '10'],
  ['Windows Server 2025 Standard', 26_100, 'windows-server', '2025'],
])('%s, build %i', (product, build, osId, osVersion) => {
  const values = `\r\n    CurrentBuild    REG_SZ    ${build}\r\n    ProductName    REG_SZ    ${product}\r\n`
  expect(parseWindowsProbe(values)).toEqual({ osId, osVersion })
})

// The probe `none` means that no command is sent, so the banner is all there is to go by. Dropbear
// tells nothing about the system, but a POSIX probe is still worth running.
test.each([
  ['SSH-2.0-Cisco-1.25', 'cisco', 'none'],
  ['SSH-1.99-Comware-7.1.064', 'network', 'none'],
  ['SSH-2.0-OpenSSH_for_Windows_9.5', 'windows', 'windows'],
  ['SSH-2.0-OpenSSH_9.2p1 Raspbian-2+deb12u2', 'raspbian', 'posix'],
  ['SSH-2.0-dropbear', null, 'posix'],
])('the banner %s', (banner, osId, probe) => {
  expect(bannerHint(banner)).toEqual({ osId, probe })
})
