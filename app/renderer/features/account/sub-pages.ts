/*
 * Maps each account sub-page id to the React component that renders it and to the translation key
 * of its title. Both tables are typed by SubPageId, so an id added to that union fails type
 * checking here until it has a component and a title.
 */
import type { ComponentType } from 'react'
import { DevicesPage } from './devices/DevicesPage.tsx'
import { KeyDirectorySection } from './security/KeyDirectorySection.tsx'
import { RecoveryKitSection } from './security/recovery/RecoveryKitSection.tsx'
import { SecurityPage } from './security/SecurityPage.tsx'
import type { SubPageId, SubPageProps } from './sub-page.ts'
import { TeamsSection } from './teams/TeamsSection.tsx'
import { VaultsSection } from './teams/vaults/VaultsSection.tsx'

export const SUB_PAGES: Record<SubPageId, ComponentType<SubPageProps>> = {
  devices: DevicesPage,
  security: SecurityPage,
  recovery: RecoveryKitSection,
  teams: TeamsSection,
  vaults: VaultsSection,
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
