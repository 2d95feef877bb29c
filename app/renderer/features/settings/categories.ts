/*
 * Defines the categories of the settings screen, with an icon and a page loader for each. The id
 * list is the source of the CategoryId type, and the record is keyed by that type, so the two
 * cannot drift apart unnoticed. A string of unknown origin passes through the type guard before it
 * may index the record.
 */
import { IdCard } from 'lucide-react'
import type { ComponentType } from 'react'
import {
  BellIcon,
  DownloadIcon,
  HistoryIcon,
  InfoIcon,
  KeyboardIcon,
  LockIcon,
  LogsIcon,
  PaletteIcon,
  PlugIcon,
  PromptIcon,
  PulseIcon,
  SessionsIcon,
  SftpIcon,
  SparkleIcon,
  SwapIcon,
  UserIcon,
  icon,
} from '../../kit/icons.tsx'

/**
 * "as const" keeps the ids as literals instead of plain strings. An id added here fails to compile
 * until CATEGORIES has an entry for it.
 */
export const CATEGORY_IDS = [
  'account',
  'appearance',
  'terminal',
  'ssh',
  'background',
  'notifications',
  'sftp',
  'security',
  'cli',
  'ai',
  'shortcuts',
  'updates',
  'logs',
  'importExport',
  'backups',
  'profiles',
  'about',
] as const
export type CategoryId = (typeof CATEGORY_IDS)[number]

export const DEFAULT_CATEGORY: CategoryId = 'appearance'

interface Category {
  icon: ComponentType<{ className?: string }>
  /**
   * Resolves to the component itself, not to a module with a default export, which is the shape
   * that React.lazy expects.
   */
  load: () => Promise<ComponentType>
}

/**
 * The imports sit inside functions, so reading an icon does not load a page. Their paths are
 * literals, which lets the bundler find each page.
 */
export const CATEGORIES: Record<CategoryId, Category> = {
  account: { icon: UserIcon, load: async () => (await import('../account/AccountScreen.tsx')).AccountScreen },
  appearance: { icon: PaletteIcon, load: async () => (await import('./pages/AppearancePage.tsx')).AppearancePage },
  terminal: { icon: SessionsIcon, load: async () => (await import('./pages/TerminalPage.tsx')).TerminalPage },
  ssh: { icon: PlugIcon, load: async () => (await import('./pages/SshPage.tsx')).SshPage },
  background: { icon: PulseIcon, load: async () => (await import('./pages/BackgroundPage.tsx')).BackgroundPage },
  notifications: {
    icon: BellIcon,
    load: async () => (await import('./pages/NotificationsPage.tsx')).NotificationsPage,
  },
  sftp: { icon: SftpIcon, load: async () => (await import('./pages/SftpPage.tsx')).SftpPage },
  security: { icon: LockIcon, load: async () => (await import('./pages/SecurityPage.tsx')).SecurityPage },
  cli: { icon: PromptIcon, load: async () => (await import('./pages/CliPage.tsx')).CliPage },
  ai: { icon: SparkleIcon, load: async () => (await import('./pages/AiPage.tsx')).AiPage },
  shortcuts: { icon: KeyboardIcon, load: async () => (await import('./pages/ShortcutsPage.tsx')).ShortcutsPage },
  updates: { icon: DownloadIcon, load: async () => (await import('./pages/UpdatesPage.tsx')).UpdatesPage },
  logs: { icon: LogsIcon, load: async () => (await import('./pages/LogsPage.tsx')).LogsPage },
  importExport: {
    icon: SwapIcon,
    load: async () => (await import('./pages/importExport/ImportExportPage.tsx')).ImportExportPage,
  },
  backups: { icon: HistoryIcon, load: async () => (await import('./pages/BackupsPage.tsx')).BackupsPage },
  profiles: { icon: icon(IdCard), load: async () => (await import('./pages/ProfilesPage.tsx')).ProfilesPage },
  about: { icon: InfoIcon, load: async () => (await import('./pages/about/AboutPage.tsx')).AboutPage },
}

/**
 * Compares with the list instead of using "in" on the record, which would also accept inherited
 * names such as "toString".
 */
export const isCategoryId = (id: string | null): id is CategoryId => CATEGORY_IDS.some((known) => known === id)
