import { rm } from 'node:fs/promises'
import { setImmediate as laterTurn } from 'node:timers/promises'
import { VelmarchError } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { TaskQueue } from '#core-model/task-queue'
import type { ShellWindow } from '../../desktop/desktop-shell.ts'
import type { AppContainer } from '../container/container.ts'
import type { ProfilePaths } from '../profile/paths.ts'
import type { ProfileManager } from '../profile/profiles.ts'
import type { RestartSteps } from '../profile/recovery.ts'

const logger = createLogger('main')

interface ProfileHost {
  profiles: ProfileManager
  /** Makes the container, and makes it the one that answers windows. */
  buildContainer(paths: ProfilePaths): Promise<AppContainer>
  windows(): ShellWindow[]
  releaseWindow(pageId: number): Promise<void>
}

/** The one container that exists at a time: opened at the start, replaced by a switch or a recovery, closed at last. */
export class CurrentProfile {
  readonly #host: ProfileHost
  /** A quit, or a link, waits for the profile that is opening. */
  readonly #steps = new TaskQueue()
  #container: AppContainer | undefined
  #isSwitching = false
  #isClosed = false

  constructor(host: ProfileHost) {
    this.#host = host
  }

  get container(): AppContainer {
    if (!this.#container) throw new VelmarchError('LOCKED', 'Velmarch is starting')
    return this.#container
  }

  isLocked(): boolean {
    return this.#container?.isLocked() ?? true
  }

  /** A profile that does not open is no failure of this: its container tells windows why. */
  open(): Promise<void> {
    return this.#steps.run(async () => this.#open(await this.#host.profiles.activePaths()))
  }

  receiveLink(url: string): void {
    void this.#steps.run(() => this.#container?.links.receive(url))
  }

  /** Answers before anything closes, so that the window that asked hears it. */
  async switchTo(id: string): Promise<void> {
    if (this.#isSwitching) throw new VelmarchError('BUSY', 'A profile switch is already in progress')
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
    // A window that has closed meanwhile needs no page.
    if (!this.#isClosed) await Promise.allSettled(this.#host.windows().map((window) => window.reload()))
  }

  async #open(paths: ProfilePaths): Promise<void> {
    await removeTemporaryFolders(paths)
    const container = await this.#host.buildContainer(paths)
    this.#container = container
    // The container keeps its failure, and has logged it.
    await container.start().catch(() => {})
    void container.links.sync()
  }

  async #close(failure: string): Promise<void> {
    if (!this.#container) return
    await this.#container.close().catch((error: unknown) => logger.warn(failure, { error }))
    await removeTemporaryFolders(this.#container.paths)
  }
}

/** Copies of remote files. What cannot go now is tried again at the next start. */
async function removeTemporaryFolders({ editTemp, uploadTemp }: ProfilePaths): Promise<void> {
  await Promise.allSettled([editTemp, uploadTemp].map((folder) => rm(folder, { recursive: true, force: true })))
}
