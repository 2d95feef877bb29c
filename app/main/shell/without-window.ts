import { access, constants, statfs } from 'node:fs/promises'
import { messageOf } from '#core-model/errors'
import type { Translator } from '#core-model/i18n/messages'
import { createLogger } from '#core-model/logger'
import type { NOTIFY_TEXT } from '#core-model/notifications/notify-text'
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import { codeOf } from '../profile/failure.ts'
import { MainLanguage } from '../i18n/language.ts'

const logger = createLogger('main')

/** With less free space, the browser ends while it starts. */
const NEEDED_BYTES = 256 * 1024

/** By the code of the error. */
const REASONS: Record<string, keyof typeof NOTIFY_TEXT> = {
  NO_ANSWER: 'start.noAnswer',
  BROWSER_MANAGED: 'start.managed',
}

/** Says in a sentence why there is no window: on the terminal and, if there is a display, in a box. */
export async function tellFailedStart(error: unknown, desktop: DesktopShell): Promise<void> {
  const folder = desktop.folder('userData')
  const tr = await translator(desktop)
  const reason = REASONS[codeOf(error) ?? ''] ?? (await reasonFor(folder))
  const { policy = '' }: { policy?: string } = Object(error)
  const message = tr(reason, { folder, policy, error: messageOf(error).split('\n')[0]! })
  if (reason === 'start.failed') logger.error('the application could not start', { error })
  console.error(message)
  if (reason === 'start.noDisplay') return
  const box = { title: 'Velmarch', message, buttons: [tr('start.close')], defaultId: 0, cancelId: 0 }
  // The message is on the terminal, too.
  await desktop.messageBox(box).catch(() => {})
}

/** Whether to open what another computer seems to have open. */
export async function askToTake(desktop: DesktopShell, computer: string): Promise<boolean> {
  const tr = await translator(desktop)
  const message = tr('start.elsewhere', { computer })
  const detail = tr('start.elsewhereDetail', { computer })
  console.error(`${message} ${detail}`)
  const buttons = [tr('start.openHere'), tr('confirm.cancel')]
  return (await desktop.messageBox({ title: 'Velmarch', message, detail, buttons, defaultId: 1, cancelId: 1 })) === 0
}

export function hasDisplay(): boolean {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  return process.platform !== 'linux' || Boolean(DISPLAY || WAYLAND_DISPLAY)
}

async function translator(desktop: DesktopShell): Promise<Translator> {
  const language = new MainLanguage(() => desktop.languages())
  await language.settled()
  return language.notify()
}

async function reasonFor(folder: string): Promise<keyof typeof NOTIFY_TEXT> {
  if (!hasDisplay()) return 'start.noDisplay'
  try {
    await access(folder, constants.W_OK)
    const { bavail, bsize } = await statfs(folder)
    return bavail * bsize < NEEDED_BYTES ? 'start.diskFull' : 'start.failed'
  } catch {
    return 'start.notWritable'
  }
}
