import { UsersRound, Vault as VaultPicture } from 'lucide-react'
import { isSharedVault } from '#core-model/records/approvals'
import { useVaults } from '../../state/entities.ts'
import { icon } from '../icons.tsx'
import { Badge } from './Badge.tsx'

const OwnIcon = icon(VaultPicture)
const SharedIcon = icon(UsersRound)

/** Says in which vault something is. Nothing while there is only one. */
export function VaultBadge({ vaultId }: { vaultId: string | undefined }) {
  const { data: vaults = [] } = useVaults()
  const vault = vaults.length > 1 ? vaults.find(({ id }) => id === vaultId) : undefined
  if (!vault) return null
  const isShared = isSharedVault(vault)
  const Picture = isShared ? SharedIcon : OwnIcon
  return (
    <span title={vault.name} className="flex shrink-0">
      <Badge tone={isShared ? 'primary' : 'neutral'}>
        <Picture className="size-3" />
        <span className="max-w-28 truncate">{vault.name}</span>
      </Badge>
    </span>
  )
}
