import type { OsId } from '#core-model/hosts/os-catalogue'

/** "none" means that only the banner is used: a network switch would interpret a probe as a command of its own. */
export type ProbeKind = 'none' | 'windows' | 'posix'

const BANNER_HINTS: readonly [banner: RegExp, osId: OsId, probe: ProbeKind][] = [
  [/^SSH-[\d.]+-Cisco-/i, 'cisco', 'none'],
  [/^SSH-[\d.]+-ROSSSH/i, 'routeros', 'none'],
  [/forti(?:ssh|os|gate|net)/i, 'fortios', 'none'],
  [/^SSH-[\d.]+-(?:Comware|HUAWEI|ZTE|Zyxel|RomSShell|Mocana|Data ONTAP|NetScreen|lancom)/i, 'network', 'none'],
  [/windows|WinSSHD|Bitvise/i, 'windows', 'windows'],
  [/ubuntu/i, 'ubuntu', 'posix'],
  [/raspbian/i, 'raspbian', 'posix'],
  [/debian/i, 'debian', 'posix'],
  [/freebsd/i, 'freebsd', 'posix'],
  [/netbsd/i, 'netbsd', 'posix'],
  [/dragonfly/i, 'dragonfly', 'posix'],
  [/Sun_SSH/i, 'solaris', 'posix'],
  [/HP-UX/i, 'hpux', 'posix'],
]

const MARKER_FILES = {
  '/etc/rpi-issue': 'rpi',
  '/etc/pfSense-rc': 'pfsense',
  '/opt/vyatta': 'vyatta',
  '/etc/unifi-os': 'unifi',
  '/usr/bin/midclt': 'truenas',
  '/usr/local/bin/midclt': 'truenas',
  '/data/data/com.termux': 'termux',
  '/usr/bin/ha': 'ha',
}

/** These pass through any login shell, so they must not contain single quotes, backslashes or exclamation marks. */
export const POSIX_SECTIONS = {
  os: 'cat /etc/os-release 2>/dev/null || cat /usr/lib/os-release 2>/dev/null',
  uname: 'uname -srv 2>/dev/null',
  kernel: 'uname -o 2>/dev/null',
  arch: 'uname -m 2>/dev/null',
  mac: 'sw_vers -productVersion 2>/dev/null',
  pve: '[ -d /etc/pve ] && pveversion 2>/dev/null',
  version: 'head -c 256 /etc/version 2>/dev/null',
  unraid: 'head -c 256 /etc/unraid-version 2>/dev/null',
  synology: 'head -c 512 /etc.defaults/VERSION 2>/dev/null',
  qnap: 'grep -m1 "^Version" /etc/config/uLinux.conf 2>/dev/null',
  opnsense: 'head -c 512 /usr/local/opnsense/version/core 2>/dev/null',
  eos: 'head -c 256 /etc/Eos-release 2>/dev/null',
  ddwrt: 'head -c 256 /tmp/loginprompt 2>/dev/null',
  shell: 'echo "$SHELL"',
  marks: Object.entries(MARKER_FILES)
    .map(([path, word]) => `[ -e ${path} ] && echo ${word}`)
    .join('; '),
}

/** The empty `echo` starts a new line for each marker: a file may be truncated or lack its final line break. */
export const POSIX_PROBE = `sh -c '${Object.entries(POSIX_SECTIONS)
  .map(([name, command]) => `echo; echo @${name}; ${command}`)
  .join('; ')}; true'`

export const WINDOWS_PROBE = String.raw`reg query "HKLM\SOFTWARE\Microsoft\Windows NT\CurrentVersion"`

export function bannerHint(serverVersion: string): { osId: OsId | null; probe: ProbeKind } {
  const [, osId = null, probe = 'posix'] = BANNER_HINTS.find(([banner]) => banner.test(serverVersion)) ?? []
  return { osId, probe }
}
