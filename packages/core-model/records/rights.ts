import type { EntityType } from '../base.ts'
import type { Vault } from './entities.ts'

export type Change = 'add' | 'edit' | 'delete'

type Rights = Pick<Vault, 'permission' | 'teamId'>

/** Whether the person may change what is in the vault. A vault that is not on this device has nothing to change. */
export function isEditable(vault: Pick<Vault, 'permission'> | undefined): boolean {
  return vault !== undefined && vault.permission !== 'view'
}

/**
 * Why the person may not change a record in this way: the key of the text that says so. Undefined if they may. A team's
 * policy decides `mayAddHosts`, which is asked only if it matters.
 */
export function refusalOf(
  change: Change,
  record: { type: EntityType; localOnly?: boolean },
  vault: Rights | undefined,
  mayAddHosts: (teamId: string) => boolean,
): 'VAULT_NOT_FOUND_gone' | 'PERMISSION_DENIED_viewOnly' | 'TEAM_POLICY_HOSTS' | undefined {
  if (!vault) return 'VAULT_NOT_FOUND_gone'
  if (!isEditable(vault)) return isOwnNote(change, record) ? undefined : 'PERMISSION_DENIED_viewOnly'
  const isRefused = change === 'add' && record.type === 'host' && vault.teamId !== null && !mayAddHosts(vault.teamId)
  return isRefused ? 'TEAM_POLICY_HOSTS' : undefined
}

/** Who may only view a vault works on its hosts, too. The history of that stays on this device. */
function isOwnNote(change: Change, { type, localOnly }: { type: EntityType; localOnly?: boolean }): boolean {
  return (type === 'connection_history' || type === 'command_history') && (change !== 'delete' || localOnly === true)
}
