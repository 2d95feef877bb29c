import { isEditable } from '#core-model/records/rights'
import { useVaults } from './entities.ts'
import { useTeamPolicy } from './team-policy.ts'

/** The vaults to which records of these vaults can be copied or moved. */
export function useTargetVaults(sourceIds: readonly string[]) {
  const { data: vaults = [] } = useVaults()
  const { copyOut } = useTeamPolicy()
  const others = vaults.filter((vault) => isEditable(vault) && sourceIds.some((source) => source !== vault.id))
  return {
    offered: others.filter(({ id }) => !copyOut(sourceIds, id)),
    /** The policy that forbids copying to one of the other vaults. */
    block: others.map(({ id }) => copyOut(sourceIds, id)).find(Boolean),
    isOnly: others.length === 0,
  }
}
