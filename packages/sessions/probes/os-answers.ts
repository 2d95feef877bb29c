/*
 * Turns the text printed by the detection probes into a system id, a version and a login shell.
 * POSIX output is split into named sections, which are tried from the most specific evidence to
 * the least: marks of appliances, then the os-release file, then `uname`. Windows output is read
 * as registry values. Everything comes from the host, so ids, names and versions must match narrow
 * patterns before they are passed on. What does not match is left out or gives null, and no
 * function here runs a command.
 */
import { canonicalOsId, normalizeArch } from '#core-model/hosts/os-catalogue'
import type { LoginShell } from '#core-model/snippets/snippet-template'
import { POSIX_SECTIONS } from './os-probes.ts'
import { splitSections, wordsOf } from './sections.ts'

/**
 * Here `posix` also covers `csh` and `tcsh`. Fish is handled separately, and a shell in neither
 * group gives null.
 */
const POSIX_SHELLS = wordsOf('sh bash dash zsh ksh ksh93 mksh pdksh oksh lksh ash busybox yash posh csh tcsh')
const MARKER = /^@[a-z]+$/
/**
 * Begins with a letter or digit and has at most 64 characters, without spaces, quotes or `$`.
 */
const VERSION = /^[A-Za-z0-9][\w.+~-]{0,63}$/
const RAW_ID = /^[a-z0-9][a-z0-9._-]{0,63}$/
const NAME = /^[\p{L}\p{N}][\p{L}\p{N} ._!+/()-]*$/u
/**
 * Cuts off suffixes: `14.0-RELEASE` gives `14.0`.
 */
const LEADING_NUMBER = /^(\d+(?:\.\d+)*)/
const FIRST_WINDOWS_11_BUILD = 22_000

export interface DetectedOs {
  /** An id from the catalogue, or the system's own id if the catalogue does not have it. */
  osId: string
  osVersion?: string
  /** These two are only set for systems that are not in the catalogue. */
  osLike?: string
  osName?: string
  osArch?: string
}

/**
 * Gives an empty string for a section that is absent, so callers need no check of their own.
 */
type Section = (name: keyof typeof POSIX_SECTIONS) => string

export function parsePosixProbe(output: string): DetectedOs | null {
  const section = sectionsOf(output)
  const found = parsePosixOs(section)
  // The architecture is added to a system that was found, but does not make a result by itself.
  return found && { ...found, osArch: normalizeArch(firstLine(section('arch'))) ?? undefined }
}

/** Requires a complete answer, because scripts are quoted for the shell that this returns. */
export function loginShellFromProbe(output: string): LoginShell {
  // Taken from the list and not from the map in `sectionsOf`, where a repeated name would vanish.
  // Comparing the joined names thus catches missing, repeated and reordered sections alike.
  const names = splitSections(output, MARKER).map(([name]) => name)
  const section = sectionsOf(output)
  if (names.join() !== Object.keys(POSIX_SECTIONS).join() || !parsePosixOs(section)) return null
  const path = firstLine(section('shell'))
  if (!/^\/[\w./+-]{1,255}$/.test(path)) return null
  const name = path.slice(path.lastIndexOf('/') + 1)
  if (name === 'fish') return 'fish'
  return POSIX_SHELLS.includes(name) ? 'posix' : null
}

export function parseWindowsProbe(output: string): DetectedOs | null {
  // White space is required right after the name, so a search for `CurrentBuild` does not stop at
  // `CurrentBuildNumber`.
  const value = (name: string) => new RegExp(`^[ \\t]*${name}[ \\t]+REG_\\w+[ \\t]+(.*)`, 'm').exec(output)?.[1]?.trim()
  const product = value('ProductName')
  if (!product) return null
  // Has to come before the build number is looked at: Windows Server 2025 has build 26100, which
  // would otherwise pass for Windows 11.
  if (/^server/i.test(value('InstallationType') ?? '') || /\bServer\b/i.test(product))
    return system('windows-server', product, /Server\s+(\d{4})/i)
  // Windows 11 still reports version 10.
  if (Number(value('CurrentBuildNumber') ?? value('CurrentBuild')) >= FIRST_WINDOWS_11_BUILD)
    return system('windows', '11')
  return system('windows', product, /Windows\s+(\d+(?:\.\d+)?)/i)
}

function sectionsOf(output: string): Section {
  const sections = new Map(splitSections(output, MARKER))
  // Output without a single marker is treated as one `os` section. `parsePosixOs` then tries it as
  // a release file and, failing that, reads its first line as `uname` and its second as the macOS
  // version.
  if (sections.size === 0) sections.set('os', [output.replaceAll('\r', '')])
  return (name) => sections.get(name)?.join('\n').trim() ?? ''
}

function parsePosixOs(section: Section): DetectedOs | null {
  const marks = wordsOf(section('marks'))
  const [firstOfOs = '', secondOfOs = ''] = section('os').split('\n')
  // The order matters. An appliance based on Debian also has a Debian release file, so asking that
  // file first would hide the appliance, and `uname` would reduce most distributions to plain
  // `linux`.
  return (
    fromAppliance(section, marks) ??
    fromOsRelease(section('os'), marks) ??
    fromUname(section('uname') || firstOfOs, section('kernel'), section('mac') || secondOfOs)
  )
}

/** Recognizes appliances whose release files only name the distribution that they are based on. */
function fromAppliance(section: Section, marks: string[]): DetectedOs | null {
  const versionLine = firstLine(section('version'))
  if (section('pve')) return system('proxmox', section('pve'), /^pve-manager\/([^/\s]+)/)
  if (section('unraid')) return system('unraid', section('unraid'), /version=["']?([^"'\s]+)/)
  if (/productversion=|os_name=["']?DSM/.test(section('synology')))
    return system('dsm', section('synology'), /productversion=["']?([^"'\s]+)/)
  if (section('qnap')) return system('qts', section('qnap'), /=\s*(\S+)/)
  if (section('opnsense')) {
    const member = /"product_version"\s*:\s*"([^"]*)"/
    // Searched with a pattern instead of being parsed as JSON, because the text may be cut off in
    // the middle. If the member is not there, a number at the start of the text is used.
    return system('opnsense', section('opnsense'), member.test(section('opnsense')) ? member : LEADING_NUMBER)
  }
  if (marks.includes('pfsense')) return system('pfsense', versionLine, LEADING_NUMBER)
  if (marks.includes('truenas') || /^TrueNAS/i.test(versionLine)) {
    // The same product name runs on two kernels, and `uname` decides: FreeBSD gives
    // `truenas-core`, Linux gives `truenas-scale`, anything else plain `truenas`.
    const edition = /^freebsd/i.test(section('uname')) ? '-core' : /^linux/i.test(section('uname')) ? '-scale' : ''
    return system(`truenas${edition}`, versionLine, /(\d+(?:\.\d+)+(?:-U[\d.]+)?)/)
  }
  if (/DD-WRT/i.test(section('ddwrt'))) return system('ddwrt', section('ddwrt'), /DD-WRT v?(\S+)/i)
  if (/Arista/i.test(section('eos'))) return system('arista-eos', section('eos'), /EOS\s+(\S+)/)
  if (marks.includes('unifi')) return system('unifi')
  if (marks.includes('termux')) return system('android')
  // If the release file already says `haos`, this steps aside, because `fromOsRelease` can then
  // supply the version as well.
  return marks.includes('ha') && field(section('os'), 'ID').toLowerCase() !== 'haos' ? system('haos') : null
}

function fromOsRelease(file: string, marks: string[]): DetectedOs | null {
  const id = field(file, 'ID').toLowerCase()
  const version = field(file, 'VERSION_ID')
  if (id === 'fedora' && field(file, 'VARIANT_ID').toLowerCase() === 'coreos') return system('coreos', version)
  // The marks refine a plain Debian id, so they have to be checked before the catalogue, which
  // would settle for the id as it stands.
  if (id === 'debian' && marks.includes('rpi')) return system('raspbian', version)
  if (id === 'debian' && marks.includes('vyatta')) return system('edgeos')
  const known = canonicalOsId(id)
  if (known) return system(known, version)
  // Covers a missing file too, since an empty id does not match. Null passes the question on to
  // `uname`.
  if (!RAW_ID.test(id)) return null
  // `flatMap` drops the entries that the catalogue does not know, so the first known one is taken:
  // `unheard ubuntu debian` gives `ubuntu`.
  const [osLike] = wordsOf(field(file, 'ID_LIKE')).flatMap((like) => canonicalOsId(like) ?? [])
  const name = field(file, 'NAME')
  return { ...system(id, version), osLike, osName: NAME.test(name) && name.length <= 64 ? name : undefined }
}

function fromUname(line: string, kernel: string, macVersion: string): DetectedOs | null {
  const [name = '', release = '', ...rest] = wordsOf(line)
  const build = rest.join(' ')
  switch (name.toLowerCase()) {
    case 'linux':
      return system(kernel.toLowerCase() === 'android' ? 'android' : 'linux')
    case 'darwin':
      return system('darwin', firstLine(macVersion))
    case 'freebsd':
    case 'openbsd':
    case 'netbsd':
    case 'dragonfly':
      return system(name.toLowerCase(), release, LEADING_NUMBER)
    case 'sunos':
      if (/^omnios/i.test(build)) return system('omnios', build, /(r\d+)/)
      if (/^(?:illumos|joyent|oi_|openindiana|tribblix)/i.test(build)) return system('illumos')
      // Newer builds begin with the full version, so `11.4.42.111.0` gives `11.4`. For a build
      // such as `Generic_150400-59` the release is used without its leading `5.`, which turns 5.10
      // into 10.
      return system('solaris', /^\d+\.\d+/.exec(build)?.[0] ?? release.replace(/^5\./, ''))
    case 'aix':
      // The version follows the release here, so `AIX 3 7` becomes `7.3`. If it is missing, the
      // text is `.3`, which fails the pattern and leaves the version out.
      return system('aix', `${/^\d*/.exec(build)?.[0]}.${release}`, /^(\d+\.\d+)$/)
    case 'hp-ux':
      return system('hpux', release.replace(/^[A-Z]\./, ''), LEADING_NUMBER)
    case 'vmkernel':
      return system('esxi', release, LEADING_NUMBER)
    case 'junos':
      return system('junos', release)
    default:
      return null
  }
}

/** Extracts the version from the text with the pattern. Leaves it out if it does not look like a version. */
function system(osId: string, text = '', pattern = /(.*)/s): DetectedOs {
  // Quotes are removed before the check, because a quoted version would fail it.
  const version = unquote(pattern.exec(text)?.[1] ?? '')
  return { osId, osVersion: VERSION.test(version) ? version : undefined }
}

function field(file: string, key: string): string {
  // The key has to open the line, so a search for `ID` does not find `VERSION_ID=`. The first such
  // line wins, and a missing one gives an empty string.
  const line = file.split('\n').find((other) => other.startsWith(`${key}=`))
  return unquote(line?.slice(key.length + 1) ?? '')
}

function unquote(text: string): string {
  // Removes quotes only as a pair around the whole text, then trims again for spaces that were
  // inside them.
  return text
    .trim()
    .replace(/^"(.*)"$/s, '$1')
    .replace(/^'(.*)'$/s, '$1')
    .trim()
}

function firstLine(text: string): string {
  return text.split('\n', 1)[0]!.trim()
}
