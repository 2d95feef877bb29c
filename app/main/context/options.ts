import type { KdfCost } from '#crypto/kdf'
import type { CoreClient } from '#rpc/client'
import type { PlatformClipboard } from '#services/clipboard'
import type { FolderSyncFactory, SyncFactory } from '#services/sync-ports'
import type { ProtocolRegistrar } from '#sessions/links'
import type { Notifications } from '../../desktop/desktop-shell.ts'
import type { EventBus } from '../ipc/event-bus.ts'
import type { MainLanguage } from '../i18n/language.ts'
import type { ProfilePaths } from '../profile/paths.ts'
import type { SafeStorage } from '../profile/secrets-file.ts'
import type { SecureStorageStatus } from './secure-storage.ts'

/** The core outlives every profile; the first `client()` starts it. */
export interface CorePort {
  client(): Promise<CoreClient>
  onCrash(listener: () => void): () => void
}

export type Platform = 'linux' | 'darwin' | 'win32'

export interface Question {
  title: string
  message: string
  detail: string
  confirmLabel: string
  cancelLabel: string
  /** Withdraws it: the answer is no. */
  signal?: AbortSignal
}

/** What a container is given of the process around it. */
export interface AppContainerOptions {
  paths: ProfilePaths
  home: string
  downloadsDir(): string
  appVersion: string
  platform: Platform
  deviceName: string
  core: CorePort
  events: EventBus
  secureStorage: SecureStorageStatus
  safeStorage: SafeStorage
  /** Opens a profile with a passphrase without a question; only a test run has one. */
  testPassphrase: string | null
  clipboard: PlatformClipboard
  protocols: ProtocolRegistrar
  language: MainLanguage
  /** With the program that the system has for it. */
  openPath(path: string): Promise<void>
  /** Tells when a file has been saved; answers the way to stop. */
  watch(path: string, onChange: () => void): () => void
  /** Asked by the main process itself, so that no page can answer in the person's place. It knows no lock. */
  confirm(question: Question): Promise<boolean>
  /** Takes away what would lie above the lock screen. */
  uncoverWindows(): void
  /** Without them, notifications are only listed. */
  notifications?: Notifications
  /** Of the window that has the focus. */
  focusedPage(): number | undefined
  /** Brings the window of this page to the front, else another. Answers whose it was; none when no window is open. */
  activateWindow(pageId?: number): number | undefined
  fetch: typeof fetch
  /** Without it the profile has no account. */
  createSync?: SyncFactory
  createFolderSync: FolderSyncFactory

  /** Each in place of the cost that its service has by itself. */
  kdf?: { secrets?: KdfCost; lock?: KdfCost; backup?: KdfCost; folderSync?: KdfCost }
  promptTimeoutMs?: number
  ackTimeoutMs?: number
}
