import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { type PolicyScope, policyScope } from '#core-model/policy/policy-catalogue'
import type { Store } from '#store/store'
import { OWN_SCOPE } from './settings.ts'

const logger = createLogger('core-services.clipboard')

/** Another program that holds the clipboard may be busy. */
const READ_AGAIN_MS = 2000

export interface PlatformClipboard {
  readText(): Promise<string>
  writeText(text: string): Promise<void>
  /** Marks the text so that clipboard managers do not store it. */
  writeSecretText?(text: string): Promise<void>
  /** For platforms on which only the foreground application can read the clipboard. */
  isForeground?(): boolean
  onForeground?(listener: () => void): () => void
}

/** Identifies the data that the secret belongs to, whose policy determines how long it may stay on the clipboard. */
export type SecretSource = 'none' | { scope: PolicyScope } | { vaultId: string } | { itemId: string }

interface WriteOptions {
  from: SecretSource
  /** Applies even if the person has turned clearing off. */
  clearWithinSec?: number
}

/** Copies secrets to the clipboard, and clears them after a while unless the person has copied something else. */
export class ClipboardService {
  readonly #clipboard: PlatformClipboard | undefined
  readonly #clearAfterSec: (from: SecretSource) => Promise<number>
  #pending: { text: string; stop(): void } | undefined

  /** A delay of 0 means that the clipboard is never cleared. */
  constructor(clipboard: PlatformClipboard | undefined, clearAfterSec: (from: SecretSource) => Promise<number>) {
    this.#clipboard = clipboard
    this.#clearAfterSec = clearAfterSec
  }

  async writeSecret(text: string, { from, clearWithinSec = Infinity }: WriteOptions): Promise<void> {
    const clipboard = this.#clipboard
    if (!clipboard) throw internalError('NOT_AVAILABLE', 'No platform clipboard')
    const delaySec = Math.min((await this.#clearAfterSec(from)) || Infinity, clearWithinSec)
    await (clipboard.writeSecretText ? clipboard.writeSecretText(text) : clipboard.writeText(text))
    this.cancel()
    if (delaySec === Infinity) return

    let isDue = false
    const clearInFront = () => {
      if (isDue && clipboard.isForeground?.() !== false) void this.clearDue()
    }
    const timer = setTimeout(() => {
      isDue = true
      clearInFront()
    }, delaySec * 1000).unref()
    const stopListening = clipboard.onForeground?.(clearInFront)
    this.#pending = {
      text,
      stop() {
        clearTimeout(timer)
        stopListening?.()
      },
    }
  }

  /** Immediately clears what is scheduled to be cleared. */
  async clearDue(): Promise<void> {
    const pending = this.#pending
    this.cancel()
    if (pending) await this.clearIfUnchanged(pending.text)
  }

  async clearIfUnchanged(text: string): Promise<void> {
    const read = () => this.#clipboard?.readText()
    const readAgain = () => new Promise((resolve) => setTimeout(resolve, READ_AGAIN_MS)).then(read)
    // If the clipboard cannot be read, it may still contain the secret. Without a text it holds a picture or a file.
    const held = await read()
      ?.catch(readAgain)
      .catch(() => text)
    if (held !== text)
      return logger.info('clipboard auto-clear skipped: the clipboard no longer holds the copied secret')
    await this.#clipboard?.writeText('').catch((error: unknown) => {
      logger.warn('clipboard auto-clear failed; the secret may still be on the clipboard', { error })
    })
  }

  cancel(): void {
    this.#pending?.stop()
    this.#pending = undefined
  }
}

export async function scopeOfSecret(store: Store, from: SecretSource): Promise<PolicyScope> {
  if (from === 'none') return OWN_SCOPE
  if ('scope' in from) return from.scope
  const vaultId = 'vaultId' in from ? from.vaultId : (await store.getItem(from.itemId))?.vaultId
  const vault = (await store.listVaults()).find(({ id }) => id === vaultId)
  if (!vault) throw internalError('NOT_FOUND', 'The copied secret’s item is not on this device')
  return policyScope([vault])
}
