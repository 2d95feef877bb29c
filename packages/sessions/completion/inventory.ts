import { isRecord } from '#crypto/envelope'
import { createLogger } from '#core-model/logger'
import { messageOf } from '#core-model/errors'
import type { DeviceValueName } from '#store/stored-names'
import type { SessionDeps } from '../connect/ports.ts'
import { COMMANDS, SHELL_BUILTINS } from './specs/commands.ts'

/** Followed by the host's id. */
export const COMMANDS_KEY = 'completion.commands.'
const MAX_AGE_MS = 24 * 60 * 60 * 1000

const logger = createLogger('completion')

/** Used until the host's own commands are known. */
export const SHELL_COMMANDS: readonly string[] = [...COMMANDS.keys(), ...SHELL_BUILTINS].sort()
/** Shell builtins that the table of commands describes. Listing the folders of the PATH does not find them. */
const BUILTINS = [...SHELL_BUILTINS, 'cd', 'export', 'unset']

/** The commands that a host has. Cached on this device for a day. */
export class Inventory {
  readonly #meta: SessionDeps['meta']
  readonly #clock: () => number
  readonly #key: DeviceValueName | null
  readonly #route: string | undefined
  #loading: Promise<void> | undefined
  #names: ReadonlySet<string> | undefined

  /**
   * `place` identifies the cache entry, for example by the host's id. Null caches in memory only. `route` says where the
   * host leads now: see `routeOf`.
   */
  constructor({ meta, clock }: Pick<SessionDeps, 'meta' | 'clock'>, place: string | null, route?: string) {
    this.#meta = meta
    this.#clock = clock
    this.#key = place ? `${COMMANDS_KEY}${place}` : null
    this.#route = route
  }

  /** Undefined until the commands are known. */
  get names(): ReadonlySet<string> | undefined {
    return this.#names
  }

  lacks(name: string): boolean {
    return this.#names?.has(name) === false
  }

  /** Never rejects. */
  load(): Promise<void> {
    return (this.#loading ??= this.#load().catch((error: unknown) => {
      logger.warn('reading the commands of a host failed', { error: messageOf(error) })
    }))
  }

  /** Ignores an empty list, which means that the lookup failed. */
  set(names: readonly string[]): void {
    if (names.length === 0) return
    this.#use(names)
    if (!this.#key) return
    this.#meta.set(this.#key, { at: this.#clock(), names, route: this.#route }).catch((error: unknown) => {
      logger.warn('saving the commands of a host failed', { error: messageOf(error) })
    })
  }

  async #load(): Promise<void> {
    const saved = this.#key && (await this.#meta.get(this.#key))
    if (!isRecord(saved) || !Array.isArray(saved['names']) || typeof saved['at'] !== 'number') return
    if (saved['route'] !== this.#route) return
    const names = saved['names'].filter((name) => typeof name === 'string')
    if (saved['at'] > this.#clock() - MAX_AGE_MS) this.#use(names)
  }

  #use(names: readonly string[]): void {
    this.#names = new Set([...names, ...BUILTINS].sort())
  }
}
