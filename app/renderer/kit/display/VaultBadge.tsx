import { UsersRound, Vault as VaultPicture } from 'lucide-react'
import { isSharedVault } from '#core-model/records/approvals'
import { useVaults } from '../../state/entities.ts'
import { icon } from '../icons.tsx'
import { Badge } from './Badge.tsx'

const OwnIcon = icon(VaultPicture)
const SharedIcon = icon(UsersRound)

/** The same picture wherever a vault is named. */
export const VaultIcon = ({ isShared, className }: { isShared: boolean; className?: string }) =>
  isShared ? <SharedIcon className={className} /> : <OwnIcon className={className} />

interface VaultBadgeProps {
  vaultId: string | undefined
  /** For the detail of a single thing, which names every vault. */
  always?: boolean
}

/**
 * Says in which vault something is. Nothing while there is only one. In a list, nearly everything is in the person's own
 * vault, so that is only named if there are several of those.
 */
export function VaultBadge({ vaultId, always = false }: VaultBadgeProps) {
  const { data: vaults = [] } = useVaults()
  const vault = vaults.find(({ id }) => id === vaultId)
  if (!vault) return null
  const isShared = isSharedVault(vault)
  if (!isShared && vaults.every((other) => other === vault || (!always && isSharedVault(other)))) return null
  return (
    // In a narrow place, it shrinks to its picture before a name beside it is cut.
    <span title={vault.name} className="flex min-w-7 shrink-999 *:min-w-0 *:shrink">
      <Badge tone={isShared ? 'primary' : 'neutral'}>
        <VaultIcon isShared={isShared} className="size-3" />
        <span className="max-w-28 truncate">{vault.name}</span>
      </Badge>
    </span>
  )
}
