import type { ComponentType } from 'react'
import { DevicesPage } from './devices/DevicesPage.tsx'
import { KeyDirectorySection } from './security/KeyDirectorySection.tsx'
import { RecoveryKitSection } from './security/recovery/RecoveryKitSection.tsx'
import { SecurityPage } from './security/SecurityPage.tsx'
import { SUB_PAGE_IDS, type SubPageId, type SubPageProps } from './sub-page.ts'

/** Only what stands here is offered. */
export const SUB_PAGES: Partial<Record<SubPageId, ComponentType<SubPageProps>>> = {
  devices: DevicesPage,
  security: SecurityPage,
  recovery: RecoveryKitSection,
  keys: KeyDirectorySection,
}

export const SUB_PAGE_TITLES = {
  devices: 'devices.title',
  security: 'security.title',
  recovery: 'recovery.title',
  teams: 'teams.title',
  vaults: 'vaults.title',
  keys: 'keyDirectory.title',
} as const satisfies Record<SubPageId, string>

export const SHOWN_SUB_PAGES = SUB_PAGE_IDS.filter((id) => id in SUB_PAGES)

export const isSubPageId = (id: string): id is SubPageId => SHOWN_SUB_PAGES.some((shown) => shown === id)
