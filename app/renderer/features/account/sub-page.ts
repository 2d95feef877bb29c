/** In the order of their rows on the signed-in page. */
export const SUB_PAGE_IDS = ['devices', 'security', 'recovery', 'teams', 'vaults', 'keys'] as const
export type SubPageId = (typeof SUB_PAGE_IDS)[number]

export const isSubPageId = (id: string): id is SubPageId => SUB_PAGE_IDS.some((known) => known === id)

export const SUB_PAGE_TITLES = {
  devices: 'devices.title',
  security: 'security.title',
  recovery: 'recovery.title',
  teams: 'teams.title',
  vaults: 'vaults.title',
  keys: 'keyDirectory.title',
} as const satisfies Record<SubPageId, string>

/** Props of the account's sub-pages. Each renders the part below the page's header. */
export interface SubPageProps {
  onOpen: (id: SubPageId) => void
  /** The password was changed here, which has turned off the recovery kit. */
  isKitInvalidated: boolean
  onPasswordChanged: (hadKit: boolean) => void
  /** The team to show first. */
  teamId: string | undefined
  onOpenTeam: (teamId: string) => void
}
