import { setImmediate as laterTurn } from 'node:timers/promises'
import { errorWithText } from '#core-model/error-text'
import { internalError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { ShellWindow } from '../../desktop/desktop-shell.ts'
import type { AppContainer } from '../container/container.ts'
import { removeFolder } from '../disk/private-folder.ts'
import { keepUnsentCopies } from '../files/left-copies.ts'
import type { ProfilePaths } from '../profile/paths.ts'
import type { ProfileManager } from '../profile/profiles.ts'
import type { RestartSteps } from '../profile/recovery.ts'

const logger = createLogger('main')

interface ProfileHost {
  profiles: ProfileManager
  /** Creates the container and connects it to the windows' requests. */
  buildContainer(paths: ProfilePaths): Promise<AppContainer>
  windows(): ShellWindow[]
  releaseWindow(pageId: number): Promise<void>
}

/** The only container at a time: opened at the start, replaced by a switch or a recovery, closed at the end. */
export class CurrentProfile {
  readonly #host: ProfileHost
  /** Makes a quit or a link wait for the profile that is opening. */
  readonly #steps = new TaskQueue()
  #container: AppContainer | undefined
  #isSwitching = false
  #isClosed = false

  constructor(host: ProfileHost) {
    this.#host = host
  }

  get container(): AppContainer {
    if (!this.#container) throw internalError('LOCKED', 'Velmarch is starting')
    return this.#container
  }

  isLocked(): boolean {
    return this.#container?.isLocked() ?? true
  }

  /** Does not fail if the profile cannot be opened: the container tells windows why. */
  open(): Promise<void> {
    return this.#steps.run(async () => this.#open(await this.#host.profiles.activePaths()))
  }

  receiveLink(url: string): void {
    void this.#steps.run(() => this.#container?.links.receive(url))
  }

  /** Returns before anything closes, so that the window that asked gets its answer. */
  async switchTo(id: string): Promise<void> {
    if (this.#isSwitching) throw errorWithText('BUSY')
    this.#isSwitching = true
    const paths = await this.#host.profiles.setActive(id).catch((error: unknown) => {
      this.#isSwitching = false
      throw error
    })
    laterTurn()
      .then(() => this.#replace(paths, {}))
      .catch((error: unknown) => logger.error('switching the profile failed', { error }))
  }

  /** Does nothing while another replacement runs. */
  async restartContainer(next: ProfilePaths, steps: RestartSteps = {}): Promise<void> {
    if (this.#isSwitching) return
    this.#isSwitching = true
    await this.#replace(next, steps)
  }

  close(): Promise<void> {
    this.#isClosed = true
    return this.#steps.run(() => this.#close('container shutdown failed'))
  }

  async #replace(next: ProfilePaths, steps: RestartSteps): Promise<void> {
    try {
      await this.#steps.run(async () => {
        if (this.#isClosed) return
        for (const { pageId } of this.#host.windows()) await this.#host.releaseWindow(pageId)
        await this.#close('closing the previous profile failed')
        await steps.closed?.()
        await this.#open(next)
        await steps.started?.(this.container).catch((error: unknown) => {
          logger.error('the step after opening the profile failed', { error })
        })
      })
    } finally {
      this.#isSwitching = false
    }
    // If a window has closed meanwhile, its page needs no reload.
    if (!this.#isClosed) await Promise.allSettled(this.#host.windows().map((window) => window.reload()))
  }

  async #open(paths: ProfilePaths): Promise<void> {
    await removeTemporaryFolders(paths)
    const container = await this.#host.buildContainer(paths)
    this.#container = container
    // The container has logged the error, and keeps it in `failure`.
    await container.start().catch(() => {})
    void container.links.sync()
  }

  async #close(failure: string): Promise<void> {
    if (!this.#container) return
    await this.#container.close().catch((error: unknown) => logger.warn(failure, { error }))
    await removeTemporaryFolders(this.#container.paths)
  }
}

/** Deletes copies of remote files. What cannot be deleted now is tried again at the next start. */
async function removeTemporaryFolders(paths: ProfilePaths): Promise<void> {
  await Promise.allSettled([
    keepUnsentCopies(paths).then(() => removeFolder(paths.editTemp)),
    removeFolder(paths.uploadTemp),
    removeFolder(paths.pullTemp),
  ])
}
