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

const CATEGORY_IDS = [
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

export const CATEGORY_ICONS: Record<CategoryId, ComponentType<{ className?: string }>> = {
  account: UserIcon,
  appearance: PaletteIcon,
  terminal: SessionsIcon,
  ssh: PlugIcon,
  background: PulseIcon,
  notifications: BellIcon,
  sftp: SftpIcon,
  security: LockIcon,
  cli: PromptIcon,
  ai: SparkleIcon,
  shortcuts: KeyboardIcon,
  updates: DownloadIcon,
  logs: LogsIcon,
  importExport: SwapIcon,
  backups: HistoryIcon,
  profiles: icon(IdCard),
  about: InfoIcon,
}

const PAGE_LOADERS = import.meta.glob<ComponentType>('./pages/*/index.ts', { import: 'Page' })

/** A category is offered when its folder under pages/ exports a `Page`. */
export const SHOWN_CATEGORIES = CATEGORY_IDS.filter((id) => pathOf(id) in PAGE_LOADERS)

export const isCategoryId = (id: string | null): id is CategoryId => SHOWN_CATEGORIES.some((shown) => shown === id)

export const loadPage = (id: CategoryId): Promise<ComponentType> => PAGE_LOADERS[pathOf(id)]!()

function pathOf(id: CategoryId): string {
  return `./pages/${id}/index.ts`
}
