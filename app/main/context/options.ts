import type { KdfCost } from '#crypto/kdf'
import type { CoreClient } from '#rpc/client'
import type { PlatformClipboard } from '#services/device/clipboard'
import type { FolderSyncFactory, SyncFactory } from '#services/account/sync-ports'
import type { ProtocolRegistrar } from '#sessions/links'
import type { Notifications } from '../../desktop/desktop-shell.ts'
import type { EventBus } from '../ipc/event-bus.ts'
import type { MainLanguage } from '../i18n/language.ts'
import type { ProfilePaths } from '../profile/paths.ts'
import type { SafeStorage } from '../profile/secrets-file.ts'
import type { SecureStorageStatus } from './secure-storage.ts'

/** The core outlives profiles; the first `client()` starts it. */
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
  /** Withdraws the question: the answer is no. */
  signal?: AbortSignal
}

/** What the process provides to a container. */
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
  /** Opens a profile with a passphrase without asking. Only test runs have one. */
  testPassphrase: string | null
  clipboard: PlatformClipboard
  protocols: ProtocolRegistrar
  language: MainLanguage
  /** Opens it in the system's program for it. */
  openPath(path: string): Promise<void>
  /** Calls `onChange` when the file has been saved. Returns the function that ends the watch. */
  watch(path: string, onChange: () => void): () => void
  /** Asked by the main process itself, so that no page can answer for the person. Ignores the app lock. */
  confirm(question: Question): Promise<boolean>
  /** Closes what would show above the lock screen. */
  closeWindowOverlays(): void
  /** Without this, notifications are only listed. */
  notifications?: Notifications
  /** The browser then runs without its sandbox. */
  isRoot?: boolean
  /** The page of the focused window. */
  focusedPage(): number | undefined
  /** Brings the window of this page to the front, else another. Returns the page of that window, if any is open. */
  activateWindow(pageId?: number): number | undefined
  fetch: typeof fetch
  /** Without this the profile has no account. */
  createSync?: SyncFactory
  createFolderSync: FolderSyncFactory

  /** Replaces the default costs of key derivation. */
  kdf?: { secrets?: KdfCost; lock?: KdfCost; backup?: KdfCost; folderSync?: KdfCost }
  promptTimeoutMs?: number
  ackTimeoutMs?: number
}
