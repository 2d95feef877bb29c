import { useVaults } from './entities.ts'
import { useTeamPolicy } from './team-policy.ts'

/** Where records of these vaults can be copied or moved to. */
export function useTargetVaults(sourceIds: readonly string[]) {
  const { data: vaults = [] } = useVaults()
  const { copyOut } = useTeamPolicy()
  const others = vaults.filter(
    ({ id, permission }) => permission !== 'view' && sourceIds.some((source) => source !== id),
  )
  return {
    offered: others.filter(({ id }) => !copyOut(sourceIds, id)),
    /** The team that keeps its records from one of the others. */
    block: others.map(({ id }) => copyOut(sourceIds, id)).find(Boolean),
    isOnly: others.length === 0,
  }
}
