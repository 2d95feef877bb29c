/*
 * Derives a device's kind and display name from loosely written reports. Both functions first
 * reduce the platform to one key, so spellings such as "darwin" and " Mac " are treated alike.
 */
import type { DeviceView } from '#contract/api/account'

type DeviceKind = 'phone' | 'tablet' | 'laptop' | 'desktop'
type PlatformKey = 'windows' | 'macos' | 'linux' | 'android' | 'ios'

/**
 * Keys must be in lower case, since platformKey trims and lowers the text before the lookup.
 */
const PLATFORMS: ReadonlyMap<string, PlatformKey> = new Map([
  ['win32', 'windows'],
  ['windows', 'windows'],
  ['darwin', 'macos'],
  ['macos', 'macos'],
  ['mac', 'macos'],
  ['linux', 'linux'],
  ['android', 'android'],
  ['ios', 'ios'],
  ['ipados', 'ios'],
])
const PLATFORM_NAMES = { windows: 'Windows', macos: 'macOS', linux: 'Linux', android: 'Android', ios: 'iOS' }
const MAX_PLATFORM_LENGTH = 64

/**
 * The word boundaries keep "Padfone" from matching "pad".
 */
const TABLET = /\b(?:ipad|tab|tablet|pad)\b/i
const LAPTOP = /\b(?:macbook|laptop|notebook|thinkpad|xps|chromebook|zenbook|yoga)\b/i
const DESKTOP_MAC = /\b(?:imac|mac mini|mac studio|mac pro)\b/i

/** A guess from the platform and name that the device reports. */
export function deviceKind({ platform, name }: Pick<DeviceView, 'platform' | 'name'>): DeviceKind {
  const key = platformKey(platform)
  if (key === 'android' || key === 'ios') return TABLET.test(name) ? 'tablet' : 'phone'
  // Tested before the platform matters, so "ThinkPad X1" is a laptop even with a blank platform.
  if (LAPTOP.test(name)) return 'laptop'
  // A Mac counts as a laptop unless its name says otherwise; other platforms default to desktop.
  return key === 'macos' && !DESKTOP_MAC.test(name) ? 'laptop' : 'desktop'
}

/** Empty if the device reported none. */
export function platformName(platform: string): string {
  const key = platformKey(platform)
  return key ? PLATFORM_NAMES[key] : platform.trim().slice(0, MAX_PLATFORM_LENGTH)
}

const platformKey = (platform: string): PlatformKey | undefined => PLATFORMS.get(platform.trim().toLowerCase())
