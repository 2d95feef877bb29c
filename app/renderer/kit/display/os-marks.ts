/*
 * Turns an icon id into what is needed to draw a system's or vendor's logo on a tinted tile: its
 * path, its size and a legible colour. `osMark` looks the id up in a table of raw SVG texts, cuts
 * out the path and passes the brand colour through `inkOf`, once for light and once for dark mode.
 * This work is done on the first request for an id, and later requests are answered from a cache.
 */
import { APP_THEMES, type Scheme } from '#core-model/appearance/app-themes'
import { ensureContrast } from '#core-model/appearance/colours'
import almalinux from 'simple-icons/icons/almalinux.svg?raw'
import alpinelinux from 'simple-icons/icons/alpinelinux.svg?raw'
import android from 'simple-icons/icons/android.svg?raw'
import apple from 'simple-icons/icons/apple.svg?raw'
import archlinux from 'simple-icons/icons/archlinux.svg?raw'
import cachyos from 'simple-icons/icons/cachyos.svg?raw'
import centos from 'simple-icons/icons/centos.svg?raw'
import cisco from 'simple-icons/icons/cisco.svg?raw'
import debian from 'simple-icons/icons/debian.svg?raw'
import deepin from 'simple-icons/icons/deepin.svg?raw'
import elementary from 'simple-icons/icons/elementary.svg?raw'
import endeavouros from 'simple-icons/icons/endeavouros.svg?raw'
import fedora from 'simple-icons/icons/fedora.svg?raw'
import fortinet from 'simple-icons/icons/fortinet.svg?raw'
import freebsd from 'simple-icons/icons/freebsd.svg?raw'
import gentoo from 'simple-icons/icons/gentoo.svg?raw'
import homeassistant from 'simple-icons/icons/homeassistant.svg?raw'
import hp from 'simple-icons/icons/hp.svg?raw'
import junipernetworks from 'simple-icons/icons/junipernetworks.svg?raw'
import kalilinux from 'simple-icons/icons/kalilinux.svg?raw'
import linux from 'simple-icons/icons/linux.svg?raw'
import linuxmint from 'simple-icons/icons/linuxmint.svg?raw'
import manjaro from 'simple-icons/icons/manjaro.svg?raw'
import mikrotik from 'simple-icons/icons/mikrotik.svg?raw'
import netbsd from 'simple-icons/icons/netbsd.svg?raw'
import nixos from 'simple-icons/icons/nixos.svg?raw'
import openbsd from 'simple-icons/icons/openbsd.svg?raw'
import opensuse from 'simple-icons/icons/opensuse.svg?raw'
import openwrt from 'simple-icons/icons/openwrt.svg?raw'
import opnsense from 'simple-icons/icons/opnsense.svg?raw'
import pfsense from 'simple-icons/icons/pfsense.svg?raw'
import popos from 'simple-icons/icons/popos.svg?raw'
import proxmox from 'simple-icons/icons/proxmox.svg?raw'
import qnap from 'simple-icons/icons/qnap.svg?raw'
import raspberrypi from 'simple-icons/icons/raspberrypi.svg?raw'
import redhat from 'simple-icons/icons/redhat.svg?raw'
import rockylinux from 'simple-icons/icons/rockylinux.svg?raw'
import slackware from 'simple-icons/icons/slackware.svg?raw'
import suse from 'simple-icons/icons/suse.svg?raw'
import synology from 'simple-icons/icons/synology.svg?raw'
import talos from 'simple-icons/icons/talos.svg?raw'
import truenas from 'simple-icons/icons/truenas.svg?raw'
import ubiquiti from 'simple-icons/icons/ubiquiti.svg?raw'
import ubuntu from 'simple-icons/icons/ubuntu.svg?raw'
import unraid from 'simple-icons/icons/unraid.svg?raw'
import vmware from 'simple-icons/icons/vmware.svg?raw'
import voidlinux from 'simple-icons/icons/voidlinux.svg?raw'
import zorin from 'simple-icons/icons/zorin.svg?raw'

/**
 * `osMark` hands the same cached object to everyone who asks for an icon, so treat it as
 * read-only.
 */
export interface OsMark {
  /** Drawn in a square of 24 units. */
  path: string
  /** The fraction of the tile that it fills. */
  scale: number
  /** A CSS colour for both light and dark mode. Undefined for a black or grey logo. */
  ink?: string
}

/**
 * The key is the id that `osMark` receives. Names in `FINE_MARKS` must match a key exactly, which
 * the compiler does not check, since both are plain strings. An entry without a colour, such as
 * apple, ends up with `ink` undefined.
 */
const MARKS: Record<string, [svg: string, brandColour?: string]> = {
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

/**
 * Holds only ids found in `MARKS`, so unknown ids cannot make it grow. Nothing has to be dropped
 * when the mode changes, because `ink` carries the colours for both.
 */
const known = new Map<string, OsMark>()

/**
 * Undefined for an id without an entry in `MARKS`, so callers need something else to show.
 */
export function osMark(icon: string): OsMark | undefined {
  // `hasOwn` rather than a plain lookup: an id such as "constructor" would otherwise find a member
  // that every object inherits, and the destructuring below would fail on it.
  if (!known.has(icon) && Object.hasOwn(MARKS, icon)) {
    const [svg, colour] = MARKS[icon]!
    // The space before `d=` keeps the pattern from matching the end of `id="…"`. Only the first
    // path is taken, and an SVG without one would throw here, so each logo must consist of a
    // single path. In a tile of 32 pixels, the scale 0.625 gives a logo of 20 pixels, and 0.85 one
    // of 27.2.
    known.set(icon, {
      path: / d="([^"]+)"/.exec(svg)![1]!,
      scale: FINE_MARKS.includes(icon) ? 0.85 : 0.625,
      ink: colour && `light-dark(${inkOf(colour, 'light')}, ${inkOf(colour, 'dark')})`,
    })
  }
  return known.get(icon)
}

/**
 * The contrast is measured against `surfaceAlt` of one fixed theme, whichever theme is active.
 * That is what lets the result be cached by icon id alone.
 */
function inkOf(brandColour: string, scheme: Scheme): string {
  return ensureContrast(brandColour, APP_THEMES.velmarch[scheme].surfaceAlt, INK_CONTRAST[scheme])
}
