import { homedir } from 'node:os'
import { type AnyError, errorWithText } from '#core-model/error-text'
import type { ProfileStatus } from '#contract/ipc/views/profiles'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { openBackup } from '#crypto/backup'
import { createSodiumProvider } from '#crypto/sodium'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { toIpcError } from '../ipc/errors.ts'
import { type HostFacts, profileDiagnostics } from './diagnostics.ts'
import type { ProfileFailure } from './failure.ts'
import { moveProfileAside } from './move-aside.ts'
import type { ProfilePaths } from './paths.ts'
import { repairDatabase } from './repair.ts'
import type { SecretMode } from './secrets-file.ts'

const logger = createLogger('profile-recovery')

/** What recovery needs of a container. */
interface RecoveredContainer {
  readonly paths: ProfilePaths
  readonly failure: ProfileFailure | null | undefined
  readonly lock: { readonly mode: SecretMode } | null | undefined
  readonly hasApp: boolean
  restoreWholeBackup(bytes: Uint8Array, password: string): Promise<unknown>
}

export interface RestartSteps {
  /** Called when the old container has closed. */
  closed?(): Promise<void>
  /** Called when the new container has started, or failed to, before windows are reloaded. */
  started?(container: RecoveredContainer): Promise<void>
}

export interface RecoveryHost {
  container(): RecoveredContainer
  /** Replaces the container by a new one for the same profile. Does nothing while profiles are being switched. */
  restart(steps?: RestartSteps): Promise<void>
  writeClipboard(text: string): Promise<void>
  facts(): HostFacts
  errorText(this: void, error: AnyError): string
  now?(): number
}

type Recovered = NonNullable<ProfileStatus['recovered']>
type Backup = { bytes: Uint8Array; password: string }

/** The ways to recover a profile that does not open. It outlives the containers that it replaces. */
export class ProfileRecovery {
  readonly #host: RecoveryHost
  #recovered: Recovered | null = null
  #recoveryError: AnyError | null = null
  #isBusy = false

  constructor(host: RecoveryHost) {
    this.#host = host
  }

  /** Adds the outcome of the last recovery. A success is reported to one window only. */
  status(own: ProfileStatus): ProfileStatus {
    if (own.state === 'unavailable') {
      const error = this.#recoveryError
      return { ...own, recoveryError: error && this.#host.errorText(error) }
    }
    const recovered = this.#recovered
    this.#recovered = null
    return { ...own, recovered }
  }

  retry(): Promise<void> {
    return this.#exclusive(() => {
      this.#recoveryError = null
      return this.#host.restart()
    })
  }

  /** Opens what can still be read of a damaged database. */
  repair(): Promise<void> {
    return this.#exclusive(() => {
      const { paths } = this.#host.container()
      this.#recoveryError = errorWithText('BUSY')
      return this.#host.restart({
        closed: async () => {
          this.#recoveryError = await repairDatabase(paths, this.#host.now?.() ?? Date.now()).then(
            () => null,
            toIpcError,
          )
        },
      })
    })
  }

  startEmpty(): Promise<void> {
    return this.#exclusive(() => this.#startAnew())
  }

  /** Moves nothing unless the backup can be opened. */
  restoreBackup(path: string, password: string): Promise<void> {
    return this.#exclusive(async () => {
      const bytes = await readChosenFile(expandHome(path, homedir()))
      await openBackup(await createSodiumProvider(), password, bytes)
      await this.#startAnew({ bytes, password })
    })
  }

  async copyDiagnostics(): Promise<void> {
    const failure = this.#failure()
    const { paths, lock } = this.#host.container()
    const facts = { ...this.#host.facts(), secretsMode: lock?.mode }
    await this.#host.writeClipboard(await profileDiagnostics(paths, failure, facts))
  }

  #failure(): ProfileFailure {
    const { failure } = this.#host.container()
    if (!failure) throw internalError('PROFILE_NOT_UNAVAILABLE', 'The profile is open: there is nothing to recover')
    return failure
  }

  async #exclusive(action: () => Promise<void>): Promise<void> {
    if (this.#isBusy) throw errorWithText('BUSY')
    this.#failure()
    this.#isBusy = true
    try {
      await action()
    } finally {
      this.#isBusy = false
    }
  }

  /** The outcome is stored within the steps, because windows ask for it as soon as the restart has reloaded them. */
  async #startAnew(backup?: Backup): Promise<void> {
    // Checked again: reading the backup took a while, and another profile may have been opened.
    this.#failure()
    const { paths } = this.#host.container()
    let backupDir: string | undefined
    this.#recoveryError = errorWithText('BUSY')
    await this.#host.restart({
      closed: async () => {
        try {
          backupDir = await moveProfileAside(paths, this.#host.now?.() ?? Date.now())
          this.#recoveryError = null
        } catch (error) {
          this.#recoveryError = toIpcError(error)
        }
      },
      started: async (container) => {
        if (backupDir === undefined) return
        const outcome = backup
          ? await restoreInto(container, backup, this.#host.errorText)
          : ({ backup: 'none' } as const)
        this.#recovered = { backupDir, ...outcome }
        logger.info('the profile that did not open was moved aside', { backupDir, backup: outcome.backup })
      },
    })
    if (backupDir === undefined)
      logger.error('moving the profile aside failed; nothing was changed', { error: this.#recoveryError })
  }
}

async function restoreInto(
  container: RecoveredContainer,
  backup: Backup,
  errorText: RecoveryHost['errorText'],
): Promise<Omit<Recovered, 'backupDir'>> {
  // The new profile still waits for its first passphrase.
  if (!container.hasApp) return { backup: 'pending' }
  try {
    await container.restoreWholeBackup(backup.bytes, backup.password)
    return { backup: 'restored' }
  } catch (error) {
    logger.error('the backup was not restored into the new profile', { error })
    return { backup: 'none', error: errorText(toIpcError(error)) }
  }
}
