import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Bus } from './bus.ts'

const APPEARANCE = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
}
/** The first window waits for the answer, and a wrong guess costs one frame in the wrong colours. */
const APPEARANCE_TIMEOUT_MS = 500
const PREFERS_DARK = 1

/** Where this user's programs keep their settings. */
export function configFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return process.env[process.platform === 'win32' ? 'APPDATA' : 'XDG_CONFIG_HOME'] || join(homedir(), '.config')
}

export function downloadsFolder(): string {
  try {
    const folders = readFileSync(join(configFolder(), 'user-dirs.dirs'), 'utf8')
    const named = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(folders)?.[1]
    if (named) return named.replace(/^\$HOME/, homedir)
  } catch {
    // Only desktops that translate or move the folder have this file.
  }
  return join(homedir(), 'Downloads')
}

export function languages(): string[] {
  const { LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG } = process.env
  const locale = LC_ALL || LC_MESSAGES || LANG || new Intl.DateTimeFormat().resolvedOptions().locale
  const tags = [...LANGUAGE.split(':'), locale].map((name) => name.replace(/[.@].*/, '').replace('_', '-'))
  return [...new Set(tags)].filter((tag) => !['', 'C', 'POSIX'].includes(tag))
}

export async function prefersDark(bus: Bus): Promise<boolean> {
  const body = ['org.freedesktop.appearance', 'color-scheme']
  try {
    const call = { ...APPEARANCE, member: 'Read', signature: 'ss', body }
    const [scheme] = await bus.call<[{ value: { value: number } }]>(call, APPEARANCE_TIMEOUT_MS)
    return scheme.value.value === PREFERS_DARK
  } catch {
    // Desktops without the portal at most have a theme whose name says so.
    return /dark/i.test(process.env['GTK_THEME'] ?? '')
  }
}
