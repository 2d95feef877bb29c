/*
 * Builds the parts that live as long as the process and passes operating system events on to the
 * current profile and its windows. The constructor connects them through closures that look up the
 * container when called, so a change of profile needs no rewiring. `start` must run first: it
 * opens the profile and meanwhile attaches the router, the preview scheme and the life events.
 * `openFirstWindow` then moves `#state` from starting to running. A quit sets it to stopping,
 * which the event handlers and both start steps check, and `#stop` closes everything in a fixed
 * order.
 */
import { homedir, hostname } from 'node:os'
import { createLogger } from '#core-model/logger'
import { VERSION } from '#core-model/version'
import { KDF_INTERACTIVE } from '#crypto/kdf'
import { NO_PROTOCOLS, linkFromArgv, memoryProtocols } from '#sessions/links'
import { createAccountSync } from '#sync/account/port'
import { createFolderSyncPort } from '#sync/folder/controller'
import type { DesktopShell, ShellWindow } from '../../desktop/desktop-shell.ts'
import { CliLink } from '../cli/link.ts'
import { AppContainer } from '../container/container.ts'
import { nodeFolderIo } from '../folder-sync/node-folder.ts'
import type { AppContainerOptions, Platform, Question } from '../context/options.ts'
import { secureStorageStatus } from '../context/secure-storage.ts'
import { PREVIEW_SCHEME } from '../files/preview.ts'
import { watchSettled } from '../disk/watch.ts'
import { registerAllHandlers } from '../handlers/register.ts'
import { EventBus } from '../ipc/event-bus.ts'
import { Router } from '../ipc/router.ts'
import { MainLanguage } from '../i18n/language.ts'
import { AppMenu } from '../menu/menu.ts'
import type { ProfilePaths } from '../profile/paths.ts'
import { ProfileManager } from '../profile/profiles.ts'
import { platformClipboard } from '../profile/secret-clipboard.ts'
import { CurrentProfile } from './current-profile.ts'
import { createShellDeps } from './deps.ts'
import type { MainProcessOptions } from './options.ts'
import { isTrustedFrame } from './security.ts'
import { watchNetwork } from './network.ts'
import { Windows } from '../windows/windows.ts'

const logger = createLogger('main')

/**
 * Any system other than macOS and Windows counts as Linux, so `freebsd` gives `linux`.
 */
const platform: Platform = process.platform === 'darwin' || process.platform === 'win32' ? process.platform : 'linux'

/** All that outlives a profile, from the first container to the quit. Each part uses the current container. */
export class MainProcess {
  readonly router = new Router()
  readonly events: EventBus
  readonly profile: CurrentProfile
  readonly windows: Windows

  readonly #options: MainProcessOptions
  readonly #desktop: DesktopShell
  readonly #language: MainLanguage
  readonly #menu: AppMenu
  readonly #cli: CliLink
  readonly #stopWatching: (() => void)[] = []
  /**
   * Goes forward only. While it is `starting`, a second start delivers its link but opens no
   * window, because the first window is still to come.
   */
  #state: 'starting' | 'running' | 'stopping' = 'starting'

  constructor(options: MainProcessOptions) {
    const { desktop, launch, chrome } = options
    const profiles = new ProfileManager(desktop.folder('userData'))
    // Both arguments are functions: `this.profile` is assigned only further down, and reading it
    // here would give undefined.
    const events = new EventBus(
      () => desktop.windows(),
      () => this.profile.isLocked(),
    )
    const container = () => this.profile.container
    const isLocked = () => this.profile.isLocked()
    const language = new MainLanguage(() => desktop.languages())
    const windows = new Windows({
      desktop,
      chrome,
      events,
      language,
      isTestMode: launch.isTestMode,
      isLocked,
      isQuitting: () => this.#state === 'stopping',
      container,
    })
    this.#options = options
    this.#desktop = desktop
    this.events = events
    this.windows = windows
    this.#language = language
    this.#menu = new AppMenu({
      desktop,
      windows,
      events,
      language,
      platform,
      devTools: !launch.isPackaged,
      isLocked,
      // `shellDeps` is a constant that gets its value at the end of the constructor. The arrow
      // delays the read until the menu item is used; reading it here would throw a ReferenceError.
      openLogFolder: () => shellDeps.openLogFolder(),
    })
    this.profile = new CurrentProfile({
      profiles,
      windows: () => desktop.windows(),
      releaseWindow: (pageId) => windows.release(pageId),
      buildContainer: async (paths) => {
        // If this line throws, nothing below has run, and the router still has the previous gate
        // and handlers.
        const built = new AppContainer(await this.containerOptions(paths))
        // The pages still show the previous profile, and do so until this one has started.
        for (const window of desktop.windows()) {
          window.disconnect()
          window.closeOverlays()
        }
        // No await stands between the gate and the handlers, so no other event is processed while
        // one belongs to the new container and the other to the old.
        this.router.setGate(built.gate, built.unlocked)
        registerAllHandlers(this.router, built, shellDeps)
        return built
      },
    })
    this.#cli = new CliLink(options.cliDir, desktop.folder('resources'), () => this.profile.container.cli)
    const parts = { profiles, profile: this.profile, windows, menu: this.#menu, cli: this.#cli }
    // Comes last because it needs the profile, the windows, the menu and the command line link.
    const shellDeps = createShellDeps(options, parts)
  }

  /**
   * Opens the active profile, while the browser may still be starting. `starts` has the arguments of this process, and
   * of later ones that have passed theirs on.
   */
  async start(starts: readonly (readonly string[])[]): Promise<void> {
    const { launch, loop } = this.#options
    const desktop = this.#desktop
    // Not awaited yet. All up to `await opened` runs without a pause, so events that arrive while
    // the profile opens already find their listeners, and a failed opening still rejects `start`.
    const opened = loop.track('opening the profile', () => this.profile.open())
    // The state is still `starting`, so this only hands links to the profile.
    for (const args of starts) this.#onStart(args)
    this.router.attach(
      desktop,
      ({ frame }) => isTrustedFrame(frame, launch.entryPath, launch.devServer, platform),
      loop,
    )
    desktop.serveScheme(PREVIEW_SCHEME, async (request) => this.profile.container.files.filePreview.handle(request))
    this.#answerLifeEvents()
    await opened
    // `#stop` may already have gone through `#stopWatching`; a watch added after that would never
    // be ended.
    if (this.#state === 'stopping') return
    void this.#cli.start()
    this.#followSurroundings()
    // The first menu waits for the language; later changes install it again.
    await this.#language.settled()
    this.#menu.installMenu()
    this.#language.onChange(() => this.#menu.installMenu())
  }

  /** Undefined when a quit came first. */
  async openFirstWindow(): Promise<ShellWindow | undefined> {
    if (this.#state === 'stopping') return undefined
    const window = await this.windows.openWindow()
    // A quit may have come while the window was opening. Setting `running` over `stopping` would
    // make the next quit start a second shutdown instead of being let through.
    if (this.#state === 'starting') this.#state = 'running'
    return window
  }

  /**
   * Called once for each container that is built. The replacements are spread last, so they win
   * over every default here.
   */
  async containerOptions(paths: ProfilePaths): Promise<AppContainerOptions> {
    const { launch, sidecar, container: replacements } = this.#options
    const desktop = this.#desktop
    // Decides about `protocols` below: a packaged run without a smoke check gets the desktop's
    // own, a test run those in memory, and the rest, such as a development run, none.
    const isRealRun = launch.isPackaged && launch.smokeMode === 'off'
    const deviceName = hostname()
    return {
      paths,
      home: homedir(),
      downloadsDir: () => desktop.folder('downloads'),
      appVersion: VERSION,
      platform,
      deviceName,
      core: sidecar,
      events: this.events,
      secureStorage: await secureStorageStatus(desktop.secrets, platform, paths.secrets),
      safeStorage: desktop.secrets,
      testPassphrase: launch.testPassphrase,
      clipboard: platformClipboard(desktop.clipboard, platform),
      protocols: isRealRun ? desktop.links : launch.isTestMode ? memoryProtocols() : NO_PROTOCOLS,
      language: this.#language,
      openPath: (path) => desktop.openPath(path),
      watch: watchSettled,
      // In test mode the answer is no at once, without a dialog that would wait for somebody.
      confirm: async (question) => !launch.isTestMode && this.#confirm(question),
      closeWindowOverlays: () => desktop.windows().forEach((window) => window.closeOverlays()),
      ...(launch.smokeMode === 'off' && { notifications: desktop.notify }),
      isRoot: launch.smokeMode === 'off' && !launch.isTestMode && process.getuid?.() === 0,
      focusedPage: () => this.windows.focused()?.pageId,
      activateWindow: (pageId) => this.windows.activate(pageId),
      fetch,
      createSync: createAccountSync({
        deviceName,
        platform,
        appVersion: VERSION,
        fetch,
        // On a busy machine, tests with accounts would otherwise spend a quarter of their time on passwords.
        kdfCost: launch.isTestMode ? KDF_INTERACTIVE : undefined,
      }),
      createFolderSync: createFolderSyncPort({
        deviceName,
        openFolder: nodeFolderIo,
        kdfCost: replacements?.kdf?.folderSync,
      }),
      ...replacements,
    }
  }

  /** Somebody has started the application again: show its window, and open the link that they may have passed. */
  #onStart(args: readonly string[]): void {
    const link = linkFromArgv(args)
    // The link is handed over in every state, before the check that may return early.
    if (link !== undefined) this.profile.receiveLink(link)
    if (this.#state !== 'running') return
    if (this.windows.activate() === undefined) void this.windows.openWindow()
  }

  #answerLifeEvents(): void {
    const desktop = this.#desktop
    desktop.on('secondInstance', (args) => this.#onStart(args))
    desktop.on('openLink', (url) => this.profile.receiveLink(url))
    desktop.on('activate', () => {
      // With the state check, an activation during the start does not open a window in addition to
      // the first one.
      if (this.#state === 'running' && desktop.windows().length === 0) void this.windows.openWindow()
    })
    desktop.on('pageGone', (pageId, reason) => this.windows.onPageGone(pageId, reason))
    desktop.on('allClosed', () => {
      // On macOS the application stays open without windows, but a smoke check ends with its last
      // window there too.
      const livesOn = platform === 'darwin' && this.#options.launch.smokeMode === 'off'
      // `#stop` destroys the windows itself. A quit from here at that moment would count as the
      // second one and pass before the profile is closed.
      if (this.#state !== 'stopping' && !livesOn) desktop.quit()
    })
    desktop.on('beforeQuit', (quit) => {
      // A second quit is let through: it is the way out of a shutdown that hangs.
      if (this.#state === 'stopping') return
      this.#state = 'stopping'
      // Without this line, a log that just ends means that the process was killed.
      logger.info('quitting', { windows: desktop.windows().length })
      quit.hold()
      // The quit is held until `#stop` settles, even if it fails. The new quit then finds
      // `stopping`, returns above without a hold and goes through.
      void this.#stop().finally(() => desktop.quit())
    })
  }

  #followSurroundings(): void {
    // Both closures read the container when the event comes, so they reach the profile that is
    // open then.
    const onSleep = () => this.profile.container.onSystemSleep()
    const onChange = () => this.profile.container.onNetworkChange()
    this.#stopWatching.push(
      this.#desktop.on('suspend', onSleep),
      this.#desktop.on('lockScreen', onSleep),
      this.#desktop.on('resume', onChange),
      this.#desktop.on('screenReader', () => this.events.emit('window.screenReader', {})),
      watchNetwork({ onChange }),
    )
  }

  async #stop(): Promise<void> {
    // The watches end first, so that no sleep or network event reaches a container that is
    // closing.
    for (const stop of this.#stopWatching) stop()
    const windows = this.#desktop.windows()
    // The bounds must be read before the windows are destroyed. Only those of the first window are
    // kept.
    if (windows[0]) await this.windows.recordWindowBounds(windows[0])
    // At once, so that nobody quits a second time because nothing seems to happen.
    for (const window of windows) window.destroy()
    // The container uses the sidecar as its core, so the profile closes while the sidecar still
    // runs.
    await this.profile.close()
    await this.#cli.close()
    await this.#options.sidecar.stop()
  }

  async #confirm({ confirmLabel, cancelLabel, ...texts }: Question): Promise<boolean> {
    // Button 1 is both the default and the cancel button, so Enter and Escape decline. Only a
    // click on button 0 gives true.
    const box = { ...texts, buttons: [confirmLabel, cancelLabel], defaultId: 1, cancelId: 1 }
    return (await this.#desktop.messageBox(box, this.windows.focused())) === 0
  }
}
