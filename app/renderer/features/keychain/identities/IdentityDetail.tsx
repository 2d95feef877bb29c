import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { showHost } from '../../../frame/show-host.ts'
import type { IdentityView, KeyView } from '../../../keys/key-facts.ts'
import { identityHosts } from '../../../keys/usage.ts'
import { Fact } from '../../../kit/display/Fact.tsx'
import { UsageList } from '../../../kit/display/UsageList.tsx'
import { DetailSection } from '../../../kit/screens/DetailSection.tsx'
import { useHosts } from '../../../state/entities.ts'
import { itemActions } from '../actions.ts'
import { type DetailProps, ItemDetail, KeyLink } from '../ItemDetail.tsx'

interface IdentityDetailProps extends DetailProps {
  identity: IdentityView
  keyRow: KeyView | undefined
}

export function IdentityDetail({ identity, keyRow, actions, readOnly }: IdentityDetailProps) {
  const { t } = useTranslation('keychain')
  const { data: allHosts } = useHosts()
  const { id, label, username, hasPassword, keyId } = identity
  const hosts = useMemo(() => allHosts && identityHosts([id], allHosts), [id, allHosts])
  return (
    <ItemDetail
      title={label}
      subtitle={t('intro.identities')}

      buttons={itemActions(identity, readOnly, actions, t)}
      actions={actions}
      readOnly={readOnly}
    >
      <dl className="flex flex-col gap-3">
        <Fact label={t('identities.detail.username')}>{username || t('identities.detail.passwordNone')}</Fact>
        <Fact label={t('identities.detail.password')}>
          {t(hasPassword ? 'identities.detail.passwordSaved' : 'identities.detail.passwordNone')}
        </Fact>
        <Fact label={t('identities.detail.key')}>
          {keyId ? (
            <KeyLink label={keyRow?.label ?? keyId} onClick={() => actions.reveal('keys', keyId)} />
          ) : (
            t('identities.noKey')
          )}
        </Fact>
      </dl>
      <DetailSection title={t('identities.detail.usedBy')}>
        {hosts && (
          <UsageList
            links={hosts}
            label={(host) => t('detail.hostLink', { label: host.label, address: host.address })}
            onOpen={(host) => showHost(host.id)}
            empty={t('identities.detail.usedByNone')}
          />
        )}
      </DetailSection>
    </ItemDetail>
  )
}
