import { useTranslation } from 'react-i18next'
import type { IdentityView, KeyView } from '../../../keys/key-facts.ts'
import { Fact } from '../../../kit/display/Fact.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { itemActions } from '../actions.ts'
import { type DetailProps, ItemDetail, KeyLink } from '../ItemDetail.tsx'
import { UsedBy } from '../UsedBy.tsx'

interface IdentityDetailProps extends DetailProps {
  identity: IdentityView
  keyRow: KeyView | undefined
}

export function IdentityDetail({ identity, keyRow, actions, readOnly }: IdentityDetailProps) {
  const { t } = useTranslation(['keychain', 'common'])
  const { label, username, hasPassword, keyId } = identity
  return (
    <ItemDetail
      vaultId={identity.vaultId}
      title={label}
      subtitle={t('intro.identities')}
      buttons={itemActions(identity, readOnly, actions, t)}
      actions={actions}
      readOnly={readOnly}
    >
      {keyId && !keyRow && <Notice tone="warning">{t('common:field.keyMissing')}</Notice>}
      <dl className="flex flex-col gap-3">
        <Fact label={t('identities.detail.username')}>{username || t('identities.detail.passwordNone')}</Fact>
        <Fact label={t('identities.detail.password')}>
          {t(hasPassword ? 'identities.detail.passwordSaved' : 'identities.detail.passwordNone')}
        </Fact>
        <Fact label={t('identities.detail.key')}>
          {keyRow ? (
            <KeyLink label={keyRow.label} onClick={() => actions.reveal('keys', keyRow.id)} />
          ) : (
            t(keyId ? 'common:field.deleted' : 'identities.noKey')
          )}
        </Fact>
      </dl>
      <UsedBy item={identity} empty={t('identities.detail.usedByNone')} reveal={actions.reveal} />
    </ItemDetail>
  )
}
