import { useMemo } from 'react'
import type { Option } from '../../../kit/controls/options.ts'
import { useGroups } from '../../../state/entities.ts'
import { linkedGroupId, useSshConfigLink } from '../../../state/ssh-config-link.ts'
import { groupOptions, indexGroups } from '../model/groups.ts'

/** The value of a group picker for no group. */
export const TOP_LEVEL = '__top__'

/**
 * The groups of a vault that hosts can be moved to. Without the linked one, which would write them to the ssh_config
 * file.
 */
export function useTargetGroups(vaultId: string | undefined): Option[] {
  const { data: groups } = useGroups()
  const mirrorId = linkedGroupId(useSshConfigLink())
  return useMemo(() => {
    const ofVault = groups?.filter((group) => group.vaultId === vaultId) ?? []
    return groupOptions(ofVault, indexGroups(ofVault)).filter(({ value }) => value !== mirrorId)
  }, [groups, vaultId, mirrorId])
}
