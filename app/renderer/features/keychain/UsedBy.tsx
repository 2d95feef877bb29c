/*
 * Lists what refers to a key or an identity, and opens an entry when it is chosen. Identities,
 * groups and hosts come from the shared usage lookup, while certificates are matched here; the two
 * are joined into one list whose entries are told apart by their type.
 */
import { useTranslation } from 'react-i18next'
import type { Group, Host } from '#core-model/hosts/hosts'
import { recordName } from '#core-model/records/record-name'
import { showGroup, showHost } from '../../frame/show-host.ts'
import type { CertificateView, IdentityView, KeyView } from '../../keys/key-facts.ts'
import { useUsage } from '../../keys/usage.ts'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { UsageList } from '../../kit/display/UsageList.tsx'
import { DetailSection } from '../../kit/screens/DetailSection.tsx'
import { useCertificates } from '../../state/entities.ts'
import { hostName } from '../../state/host-names.ts'
import { useHostContext } from '../../state/host-resolver.ts'
import type { KeychainActions } from './actions.ts'
import { TAB_OF } from './items.ts'

interface UsedByProps extends Pick<KeychainActions, 'reveal'> {
  item: KeyView | IdentityView
  empty: string
}

type User = IdentityView | Group | Host | CertificateView

export function UsedBy({ item, empty, reveal }: UsedByProps) {
  const { t } = useTranslation('keychain')
  const { usage, error } = useUsage(item)
  const { targetOf } = useHostContext()
  // A certificate belongs to the item only if both the vault and the key id match. The result is
  // undefined until the certificates have loaded.
  const certificates = useCertificates().data?.filter(
    ({ vaultId, keyId }) => vaultId === item.vaultId && keyId === item.id,
  )

  function labelOf(user: User): string {
    if (user.type === 'host') return t('detail.hostLink', { label: hostName(user), address: targetOf(user) })
    if (user.type === 'group') return t('detail.groupLink', { name: user.name })
    if (user.type === 'identity') return t('detail.identityLink', { label: user.label, username: user.username })
    return t('detail.certificateLink', { label: recordName(user) })
  }

  // Hosts and groups have their own functions to show them; identities and certificates are
  // revealed in their tab of the keychain.
  function open(user: User) {
    if (user.type === 'host') showHost(user.id)
    else if (user.type === 'group') showGroup(user.id)
    else reveal(TAB_OF[user.type], user.id)
  }

  // The list waits for both the usage and the certificates. Drawn earlier, it could show the empty
  // text for an item that is in use.
  return (
    <DetailSection title={t('detail.usedBy')}>
      {error && <ErrorText small>{error.message}</ErrorText>}
      {usage && certificates && (
        <UsageList
          links={[...usage.identities, ...usage.groups, ...usage.hosts, ...certificates]}
          label={labelOf}
          onOpen={open}
          empty={empty}
        />
      )}
    </DetailSection>
  )
}
