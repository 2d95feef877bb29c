import { APP_THEMES, type Scheme } from '#core-model/appearance/app-themes'
import { ensureContrast } from '#core-model/appearance/colours'
import almalinux from 'simple-icons/icons/almalinux.svg?no-inline'
import alpinelinux from 'simple-icons/icons/alpinelinux.svg?no-inline'
import android from 'simple-icons/icons/android.svg?no-inline'
import apple from 'simple-icons/icons/apple.svg?no-inline'
import archlinux from 'simple-icons/icons/archlinux.svg?no-inline'
import cachyos from 'simple-icons/icons/cachyos.svg?no-inline'
import centos from 'simple-icons/icons/centos.svg?no-inline'
import cisco from 'simple-icons/icons/cisco.svg?no-inline'
import debian from 'simple-icons/icons/debian.svg?no-inline'
import deepin from 'simple-icons/icons/deepin.svg?no-inline'
import elementary from 'simple-icons/icons/elementary.svg?no-inline'
import endeavouros from 'simple-icons/icons/endeavouros.svg?no-inline'
import fedora from 'simple-icons/icons/fedora.svg?no-inline'
import fortinet from 'simple-icons/icons/fortinet.svg?no-inline'
import freebsd from 'simple-icons/icons/freebsd.svg?no-inline'
import gentoo from 'simple-icons/icons/gentoo.svg?no-inline'
import homeassistant from 'simple-icons/icons/homeassistant.svg?no-inline'
import hp from 'simple-icons/icons/hp.svg?no-inline'
import junipernetworks from 'simple-icons/icons/junipernetworks.svg?no-inline'
import kalilinux from 'simple-icons/icons/kalilinux.svg?no-inline'
import linux from 'simple-icons/icons/linux.svg?no-inline'
import linuxmint from 'simple-icons/icons/linuxmint.svg?no-inline'
import manjaro from 'simple-icons/icons/manjaro.svg?no-inline'
import mikrotik from 'simple-icons/icons/mikrotik.svg?no-inline'
import netbsd from 'simple-icons/icons/netbsd.svg?no-inline'
import nixos from 'simple-icons/icons/nixos.svg?no-inline'
import openbsd from 'simple-icons/icons/openbsd.svg?no-inline'
import opensuse from 'simple-icons/icons/opensuse.svg?no-inline'
import openwrt from 'simple-icons/icons/openwrt.svg?no-inline'
import opnsense from 'simple-icons/icons/opnsense.svg?no-inline'
import pfsense from 'simple-icons/icons/pfsense.svg?no-inline'
import popos from 'simple-icons/icons/popos.svg?no-inline'
import proxmox from 'simple-icons/icons/proxmox.svg?no-inline'
import qnap from 'simple-icons/icons/qnap.svg?no-inline'
import raspberrypi from 'simple-icons/icons/raspberrypi.svg?no-inline'
import redhat from 'simple-icons/icons/redhat.svg?no-inline'
import rockylinux from 'simple-icons/icons/rockylinux.svg?no-inline'
import slackware from 'simple-icons/icons/slackware.svg?no-inline'
import suse from 'simple-icons/icons/suse.svg?no-inline'
import synology from 'simple-icons/icons/synology.svg?no-inline'
import talos from 'simple-icons/icons/talos.svg?no-inline'
import truenas from 'simple-icons/icons/truenas.svg?no-inline'
import ubiquiti from 'simple-icons/icons/ubiquiti.svg?no-inline'
import ubuntu from 'simple-icons/icons/ubuntu.svg?no-inline'
import unraid from 'simple-icons/icons/unraid.svg?no-inline'
import vmware from 'simple-icons/icons/vmware.svg?no-inline'
import voidlinux from 'simple-icons/icons/voidlinux.svg?no-inline'
import zorin from 'simple-icons/icons/zorin.svg?no-inline'

export interface OsMark {
  /** Each logo is a file of its own, loaded when a host first shows it. */
  url: string
  /** The fraction of the tile that it fills. */
  scale: number
  /** A CSS colour for both light and dark mode. Undefined for a black or grey logo. */
  ink?: string
}

const MARKS: Record<string, [url: string, brandColour?: string]> = {
  almalinux: [almalinux],
  alpinelinux: [alpinelinux, '#0d597f'],
  android: [android, '#3ddc84'],
  apple: [apple],
  archlinux: [archlinux, '#1793d1'],
  cachyos: [cachyos, '#00aa88'],
  centos: [centos, '#262577'],
  cisco: [cisco, '#1ba0d7'],
  debian: [debian, '#a81d33'],
  deepin: [deepin, '#007cff'],
  elementary: [elementary, '#64baff'],
  endeavouros: [endeavouros, '#7f7fff'],
  fedora: [fedora, '#51a2da'],
  fortinet: [fortinet, '#ee3124'],
  freebsd: [freebsd, '#ab2b28'],
  gentoo: [gentoo, '#54487a'],
  homeassistant: [homeassistant, '#18bcf2'],
  hp: [hp, '#0096d6'],
  junipernetworks: [junipernetworks, '#84b135'],
  kalilinux: [kalilinux, '#557c94'],
  linux: [linux, '#fcc624'],
  linuxmint: [linuxmint, '#86be43'],
  manjaro: [manjaro, '#35bfa4'],
  mikrotik: [mikrotik],
  netbsd: [netbsd, '#ff6600'],
  nixos: [nixos, '#5277c3'],
  openbsd: [openbsd, '#f2ca30'],
  opensuse: [opensuse, '#73ba25'],
  openwrt: [openwrt, '#00b5e2'],
  opnsense: [opnsense, '#e44a20'],
  pfsense: [pfsense],
  popos: [popos, '#48b9c7'],
  proxmox: [proxmox, '#e57000'],
  qnap: [qnap, '#0c2e82'],
  raspberrypi: [raspberrypi, '#a22846'],
  redhat: [redhat, '#ee0000'],
  rockylinux: [rockylinux, '#10b981'],
  slackware: [slackware],
  suse: [suse, '#0c322c'],
  synology: [synology],
  talos: [talos, '#ff7300'],
  truenas: [truenas, '#0095d5'],
  ubiquiti: [ubiquiti, '#0559c9'],
  ubuntu: [ubuntu, '#e95420'],
  unraid: [unraid, '#f15a2c'],
  vmware: [vmware, '#607078'],
  voidlinux: [voidlinux, '#478061'],
  zorin: [zorin, '#15a6f0'],
}

/** Logos with text or thin lines, which would be unreadable at the normal size. */
const FINE_MARKS = ['cisco', 'junipernetworks', 'kalilinux', 'openbsd', 'qnap', 'synology', 'unraid', 'vmware']

/** More than images usually need: the tile is tinted with the same colour, and thin lines fade on a dark background. */
const INK_CONTRAST = { light: 3.5, dark: 5 }

const known = new Map<string, OsMark>()

export function osMark(icon: string): OsMark | undefined {
  if (!known.has(icon) && Object.hasOwn(MARKS, icon)) {
    const [url, colour] = MARKS[icon]!
    known.set(icon, {
      url,
      scale: FINE_MARKS.includes(icon) ? 0.85 : 0.625,
      ink: colour && `light-dark(${inkOf(colour, 'light')}, ${inkOf(colour, 'dark')})`,
    })
  }
  return known.get(icon)
}

function inkOf(brandColour: string, scheme: Scheme): string {
  return ensureContrast(brandColour, APP_THEMES.velmarch[scheme].surfaceAlt, INK_CONTRAST[scheme])
}
