/*
 * Maps the system names that hosts report, or that a person picks, to a fixed catalogue of names,
 * families and icons. A name is looked up as a catalogue id first and as an alias second. What is
 * displayed is built from that: a recognised choice wins over the detected system, and an unknown
 * system borrows its look from a related one. Architecture names are normalized separately,
 * without the catalogue.
 */
import type { Host } from './hosts.ts'

type OsFamily = 'linux' | 'bsd' | 'unix' | 'windows' | 'apple' | 'network'

interface CatalogOs {
  name: string
  family: OsFamily
  /**
   * Not unique: rhel and rhcos share 'redhat', for example.
   */
  icon: string
}

/** In the order of the host editor's list. */
export const OS_CATALOG = {
  ubuntu: os('Ubuntu', 'linux', 'ubuntu'),
  debian: os('Debian', 'linux', 'debian'),
  raspbian: os('Raspberry Pi OS', 'linux', 'raspberrypi'),
  linuxmint: os('Linux Mint', 'linux', 'linuxmint'),
  pop: os('Pop!_OS', 'linux', 'popos'),
  elementary: os('elementary OS', 'linux', 'elementary'),
  zorin: os('Zorin OS', 'linux', 'zorin'),
  deepin: os('deepin', 'linux', 'deepin'),
  kali: os('Kali Linux', 'linux', 'kalilinux'),
  fedora: os('Fedora', 'linux', 'fedora'),
  rhel: os('Red Hat Enterprise Linux', 'linux', 'redhat'),
  centos: os('CentOS', 'linux', 'centos'),
  rocky: os('Rocky Linux', 'linux', 'rockylinux'),
  almalinux: os('AlmaLinux', 'linux', 'almalinux'),
  ol: os('Oracle Linux', 'linux', 'linux'),
  amzn: os('Amazon Linux', 'linux', 'linux'),
  opensuse: os('openSUSE', 'linux', 'opensuse'),
  'opensuse-leap': os('openSUSE Leap', 'linux', 'opensuse'),
  'opensuse-tumbleweed': os('openSUSE Tumbleweed', 'linux', 'opensuse'),
  sles: os('SUSE Linux Enterprise', 'linux', 'suse'),
  arch: os('Arch Linux', 'linux', 'archlinux'),
  manjaro: os('Manjaro', 'linux', 'manjaro'),
  endeavouros: os('EndeavourOS', 'linux', 'endeavouros'),
  cachyos: os('CachyOS', 'linux', 'cachyos'),
  gentoo: os('Gentoo', 'linux', 'gentoo'),
  nixos: os('NixOS', 'linux', 'nixos'),
  alpine: os('Alpine Linux', 'linux', 'alpinelinux'),
  void: os('Void Linux', 'linux', 'voidlinux'),
  slackware: os('Slackware', 'linux', 'slackware'),
  clearlinux: os('Clear Linux', 'linux', 'linux'),
  coreos: os('Fedora CoreOS', 'linux', 'fedora'),
  rhcos: os('Red Hat CoreOS', 'linux', 'redhat'),
  flatcar: os('Flatcar Container Linux', 'linux', 'linux'),
  talos: os('Talos Linux', 'linux', 'talos'),
  proxmox: os('Proxmox VE', 'linux', 'proxmox'),
  esxi: os('VMware ESXi', 'unix', 'vmware'),
  truenas: os('TrueNAS', 'unix', 'truenas'),
  'truenas-scale': os('TrueNAS SCALE', 'linux', 'truenas'),
  'truenas-core': os('TrueNAS CORE', 'bsd', 'truenas'),
  unraid: os('Unraid', 'linux', 'unraid'),
  dsm: os('Synology DSM', 'linux', 'synology'),
  qts: os('QNAP QTS', 'linux', 'qnap'),
  haos: os('Home Assistant OS', 'linux', 'homeassistant'),
  android: os('Android', 'linux', 'android'),
  chromeos: os('ChromeOS', 'linux', 'laptop'),
  freebsd: os('FreeBSD', 'bsd', 'freebsd'),
  openbsd: os('OpenBSD', 'bsd', 'openbsd'),
  netbsd: os('NetBSD', 'bsd', 'netbsd'),
  dragonfly: os('DragonFly BSD', 'bsd', 'terminal'),
  darwin: os('macOS', 'apple', 'apple'),
  windows: os('Windows', 'windows', 'monitor'),
  'windows-server': os('Windows Server', 'windows', 'monitor'),
  solaris: os('Oracle Solaris', 'unix', 'terminal'),
  illumos: os('illumos', 'unix', 'terminal'),
  omnios: os('OmniOS', 'unix', 'terminal'),
  aix: os('IBM AIX', 'unix', 'terminal'),
  hpux: os('HP-UX', 'unix', 'hp'),
  openwrt: os('OpenWrt', 'network', 'openwrt'),
  ddwrt: os('DD-WRT', 'network', 'network'),
  pfsense: os('pfSense', 'network', 'pfsense'),
  opnsense: os('OPNsense', 'network', 'opnsense'),
  vyos: os('VyOS', 'network', 'network'),
  routeros: os('MikroTik RouterOS', 'network', 'mikrotik'),
  edgeos: os('Ubiquiti EdgeOS', 'network', 'ubiquiti'),
  unifi: os('UniFi OS', 'network', 'ubiquiti'),
  cisco: os('Cisco', 'network', 'cisco'),
  'cisco-ios': os('Cisco IOS', 'network', 'cisco'),
  'cisco-nxos': os('Cisco NX-OS', 'network', 'cisco'),
  junos: os('Juniper Junos', 'network', 'junipernetworks'),
  'arista-eos': os('Arista EOS', 'network', 'network'),
  fortios: os('Fortinet FortiOS', 'network', 'fortinet'),
  linux: os('Linux', 'linux', 'linux'),
  bsd: os('BSD', 'bsd', 'terminal'),
  unix: os('Unix', 'unix', 'terminal'),
  network: os('Network device', 'network', 'network'),
}
export type OsId = keyof typeof OS_CATALOG
/**
 * Object.keys is typed as plain strings, so the filter is needed for its type guard and drops
 * nothing. The ids keep the order of the catalogue.
 */
export const OS_IDS = Object.keys(OS_CATALOG).filter(isOsId)

/** The names that other tools use. */
const OTHER_NAMES: Partial<Record<OsId, string[]>> = {
  pop: ['pop-os', 'popos'],
  elementary: ['elementary-os'],
  zorin: ['zorin-os'],
  deepin: ['uos'],
  kali: ['kalilinux', 'kali-linux'],
  raspbian: ['raspberry-pi-os', 'raspios'],
  rhel: ['redhat', 'red-hat'],
  centos: ['centos-stream'],
  rocky: ['rockylinux'],
  almalinux: ['alma'],
  ol: ['oracle', 'oraclelinux'],
  amzn: ['amazon', 'amazonlinux'],
  opensuse: ['opensuse-microos'],
  'opensuse-leap': ['opensuse-leap-micro'],
  'opensuse-tumbleweed': ['opensuse-slowroll'],
  sles: ['suse', 'sled', 'sles_sap', 'sle-micro', 'sl-micro'],
  arch: ['archlinux', 'archarm'],
  manjaro: ['manjaro-arm'],
  alpine: ['alpinelinux'],
  void: ['voidlinux'],
  clearlinux: ['clear-linux-os'],
  coreos: ['fedora-coreos'],
  proxmox: ['pve'],
  esxi: ['vmkernel', 'vmware'],
  dsm: ['synology'],
  qts: ['qnap'],
  haos: ['hassos', 'homeassistant'],
  android: ['termux'],
  chromeos: ['chromiumos'],
  dragonfly: ['dragonflybsd'],
  darwin: ['macos', 'osx'],
  solaris: ['sunos'],
  illumos: ['openindiana', 'smartos'],
  hpux: ['hp-ux'],
  ddwrt: ['dd-wrt'],
  routeros: ['mikrotik'],
  'cisco-ios': ['ios'],
  'cisco-nxos': ['nxos', 'nexus', 'nx-os'],
  'arista-eos': ['eos'],
  fortios: ['fortinet', 'fortigate'],
}
/**
 * Leads from each alias to its id, such as 'pve' to 'proxmox'. Aliases must be written in lower
 * case, because the input is lowercased before the lookup. If two ids had the same alias, the
 * later one in the catalogue would win.
 */
const ALIASES = new Map(OS_IDS.flatMap((id) => (OTHER_NAMES[id] ?? []).map((alias) => [alias, id] as const)))

export interface ResolvedOs extends CatalogOs {
  /** For a system that is not in the catalogue, the name that the host reports. */
  id: string
  /**
   * If false, the family and icon are borrowed from a related system.
   */
  known: boolean
  /**
   * Null if the host reports none or only spaces, or if a system other than the detected one was
   * chosen.
   */
  version: string | null
  label: string
  /** Whether the person has chosen it. */
  overridden: boolean
}

/**
 * Ignores case and surrounding spaces. Null means that the name is neither an id nor an alias,
 * which includes a missing name.
 */
export function canonicalOsId(raw: string | null | undefined): OsId | null {
  const id = raw?.trim().toLowerCase() ?? ''
  // The id goes first, so an alias that equals a catalogue id would never be reached.
  return isOsId(id) ? id : (ALIASES.get(id) ?? null)
}

/** The operating system to display for a host. Null if none is known or chosen. */
export function resolveOs(
  host: Pick<Host, 'osId' | 'osVersion' | 'osLike' | 'osName' | 'osOverride'> | null | undefined,
): ResolvedOs | null {
  const detected = canonicalOsId(host?.osId)
  // A choice that the catalogue does not know becomes null and is ignored: a 'pve' host with the
  // override 'nothing known' still shows Proxmox VE, with overridden false.
  const chosen = canonicalOsId(host?.osOverride)
  // Uses || rather than ??, so that a version of only spaces becomes null too.
  const version = host?.osVersion?.trim() || null
  // Choosing the system that was detected anyway still counts as overridden, but keeps the
  // version.
  if (chosen)
    return withLabel({
      id: chosen,
      known: true,
      ...OS_CATALOG[chosen],
      // The version of the detected system does not apply to a different, chosen one.
      version: chosen === detected ? version : null,
      overridden: true,
    })
  if (detected) return withLabel({ id: detected, known: true, ...OS_CATALOG[detected], version, overridden: false })

  // Keeps its case, unlike a catalogue id, because it is shown as the name if the host reports no
  // other.
  const id = host?.osId?.trim()
  if (!id) return null
  // The related system is osLike if the catalogue has it. Otherwise the id decides: 'GhostBSD'
  // ends in "bsd" and becomes bsd, and the rest count as Linux.
  const like = OS_CATALOG[canonicalOsId(host?.osLike) ?? (/bsd$/i.test(id) ? 'bsd' : 'linux')]
  // The name must come after the spread, or the system would carry the name of the related one.
  return withLabel({ id, known: false, ...like, name: host?.osName?.trim() || id, version, overridden: false })
}

/** Normalizes the name of a machine architecture. Null if the text is not one. */
export function normalizeArch(raw: string | null | undefined): string | null {
  const arch = raw?.trim().toLowerCase() ?? ''
  // Accepts one word of at most 32 characters, so a sentence in place of an architecture gives
  // null.
  if (!/^[a-z0-9_.-]{1,32}$/.test(arch)) return null
  if (/^(?:amd64|x64)$/.test(arch)) return 'x86_64'
  if (/^aarch64(?:_be)?$/.test(arch)) return 'arm64'
  // 'i686' itself does not match, but falls through to the last line and comes out the same.
  if (/^(?:i[345]86|x86)$/.test(arch)) return 'i686'
  // Cuts off what follows the version, so 'armv7l' becomes 'armv7'. Other words are kept as they
  // are.
  return /^armv[67]/.exec(arch)?.[0] ?? arch
}

function withLabel(os: Omit<ResolvedOs, 'label'>): ResolvedOs {
  return { ...os, label: os.version ? `${os.name} ${os.version}` : os.name }
}

function isOsId(id: string): id is OsId {
  // An `in` check would also accept 'constructor', which objects inherit, and the catalogue lookup
  // would then give a function instead of an entry.
  return Object.hasOwn(OS_CATALOG, id)
}

/**
 * Must stay a function declaration: it is hoisted, so the catalogue above can call it while the
 * module loads.
 */
function os(name: string, family: OsFamily, icon: string): CatalogOs {
  return { name, family, icon }
}
