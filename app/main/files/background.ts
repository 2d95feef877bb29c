import { createReadStream } from 'node:fs'
import { rm, stat } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { checkBackgroundImage } from '#core-model/appearance/background'
import { BACKGROUND_IMAGE_MAX_BYTES } from '#core-model/appearance/background-limits'
import { TaskQueue } from '#core-model/task-queue'
import type { Settings } from '#core-model/settings/settings'
import { BackupDevice } from '#core-model/records/snapshot-records'
import { writeWhole } from '../disk/write-whole.ts'

export const IMAGE_FILTER = { name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'webp'] }

type Keeping = Exclude<InvokeAnswer<'terminalBackground.choose'>, { status: 'canceled' }>
type Look = Pick<Settings, 'terminal.backgroundOpacity' | 'terminal.backgroundBlur'>

/** The terminal background image: one file, checked before it is stored and whenever it is read. */
export class TerminalBackground {
  readonly #path: string
  readonly #changes = new TaskQueue()

  constructor(path: string) {
    this.#path = path
  }

  async keep(bytes: Uint8Array): Promise<Keeping> {
    const verdict = checkBackgroundImage(bytes)
    if (!verdict.ok) return { status: 'refused', reason: verdict.reason }
    await this.#changes.run(() => writeWhole(this.#path, bytes))
    return { status: 'set', width: verdict.width, height: verdict.height }
  }

  /** Only for a path from the main process's own dialog: otherwise a page could read any image. */
  async setFromFile(path: string): Promise<Keeping> {
    const bytes = await readCapped(path)
    return bytes ? this.keep(bytes) : { status: 'refused', reason: 'unreadable' }
  }

  async view(): Promise<InvokeAnswer<'terminalBackground.get'>> {
    const picture = await this.#picture()
    if (!picture) return null
    const { mime, image, width, height } = picture
    return { dataUrl: `data:${mime};base64,${image}`, width, height }
  }

  clear(): Promise<void> {
    return this.#changes.run(() => rm(this.#path, { force: true }))
  }

  async forBackup(settings: Settings): Promise<BackupDevice | undefined> {
    const picture = settings['terminal.backgroundInBackups'] && (await this.#picture())
    if (!picture) return undefined
    const { 'terminal.backgroundOpacity': opacity, 'terminal.backgroundBlur': blur } = settings
    return { terminalBackground: { image: picture.image, opacity, blur } }
  }

  /** Returns the settings that belong to the image, if there was one and it was stored. */
  async restore(device: unknown): Promise<Look | null> {
    const saved = BackupDevice.safeParse(device).data?.terminalBackground
    if (!saved || (await this.keep(Buffer.from(saved.image, 'base64'))).status !== 'set') return null
    return { 'terminal.backgroundOpacity': saved.opacity, 'terminal.backgroundBlur': saved.blur }
  }

  async #picture() {
    const bytes = await readCapped(this.#path)
    const verdict = bytes && checkBackgroundImage(bytes)
    return bytes && verdict?.ok ? { ...verdict, image: bytes.toString('base64') } : undefined
  }
}

/** Reads up to one byte more than allowed, so that the check notices. Undefined if it is no file or cannot be read. */
async function readCapped(path: string): Promise<Buffer | undefined> {
  try {
    if (!(await stat(path)).isFile()) return undefined
    return await buffer(createReadStream(path, { end: BACKGROUND_IMAGE_MAX_BYTES }))
  } catch {
    return undefined
  }
}
