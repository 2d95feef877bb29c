import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import type { LastSession, OpenTabs } from '#core-model/settings/settings-records'
import type { ProfileContext } from '../context/context.ts'

const logger = createLogger('main')

/** The tabs of all windows, which are saved together. At the next start, the first window opens all of them. */
export class OpenTabsOfWindows {
  readonly #context: ProfileContext
  /** By page id, the oldest window first. */
  readonly #windows = new Map<number, OpenTabs>()

  constructor(context: ProfileContext) {
    this.#context = context
  }

  /** A page that was loaded again gets its own tabs, and a further window none. */
  load(pageId: number): OpenTabs | null {
    if (this.#windows.size === 0) this.#windows.set(pageId, this.#saved())
    return this.#windows.get(pageId) ?? null
  }

  async save(pageId: number, tabs: OpenTabs): Promise<void> {
    this.#windows.set(pageId, tabs)
    await this.#save()
  }

  /** Its tabs are forgotten, but not those of the last window, which ends the application. */
  windowClosed(pageId: number): void {
    if (!this.#windows.delete(pageId) || this.#windows.size === 0) return
    this.#save().catch((error: unknown) => logger.warn('saving the open tabs failed', { error: messageOf(error) }))
  }

  #saved(): OpenTabs {
    const { lastSession, lastSftpTabs } = this.#context.app.settings.get()
    return { tabs: [], activeTabIndex: 0, ...lastSession, sftpTabs: lastSftpTabs }
  }

  async #save(): Promise<void> {
    const windows = [...this.#windows.values()]
    const lastSession: LastSession = { tabs: [], activeTabIndex: windows[0]?.activeTabIndex ?? 0 }
    const lastSftpTabs: OpenTabs['sftpTabs'] = []
    for (const { tabs, sftpTabs } of windows) {
      const before = lastSession.tabs.length
      lastSftpTabs.push(...sftpTabs.map((tab) => ({ ...tab, after: before + (tab.after ?? tabs.length) })))
      lastSession.tabs.push(...tabs)
    }
    await this.#context.app.settings.setInternal({ lastSession, lastSftpTabs })
  }
}
