import { useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { Host } from '#core-model/hosts/hosts'
import { invoke } from '../../../bridge.ts'
import { showHost } from '../../../frame/show-host.ts'
import {
  type CertificateView,
  type IdentityView,
  type KeyView,
  hasPublicKey,
  keyTypeLabel,
} from '../../../keys/key-facts.ts'
import { keyUsage } from '../../../keys/usage.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { UsageList } from '../../../kit/display/UsageList.tsx'
import { DetailSection } from '../../../kit/screens/DetailSection.tsx'
import { useCertificates, useHosts, useIdentities } from '../../../state/entities.ts'
import { type KeychainActions, exportPublicKey, itemActions } from '../actions.ts'
import { CertificateAuthoritySection } from '../authority/CertificateAuthoritySection.tsx'
import { StepCaSection } from '../authority/StepCaSection.tsx'
import { type DetailProps, ItemDetail } from '../ItemDetail.tsx'
import { itemName, TAB_OF } from '../items.ts'

const BUTTON_IDS = ['install', 'export', 'delete']

export function KeyDetail({ keyRow: stored, actions, readOnly }: DetailProps & { keyRow: KeyView }) {
  const { t } = useTranslation('keychain')
  // The main process saves what it derives, unless the vault is view-only.
  const derived = useQuery({
    queryKey: ['keys.derivePublic', stored.id],
    queryFn: () => invoke('keys.derivePublic', { keyId: stored.id }),
    enabled: !hasPublicKey(stored) && stored.keyType !== 'hardware' && stored.hasPrivateKey === true,
    staleTime: Infinity,
  })
  const key = { ...stored, publicKey: stored.publicKey.trim() || (derived.data?.publicKey.trim() ?? '') }
  const rename = { id: 'rename', label: t('detail.rename'), onSelect: () => actions.open({ kind: 'rename', key }) }

  return (
    <ItemDetail
      title={key.label}
      subtitle={keyTypeLabel(key)}
      edit={readOnly ? undefined : rename}
      buttons={itemActions(key, readOnly, actions, t).filter(({ id }) => BUTTON_IDS.includes(id))}
      actions={actions}
      readOnly={readOnly}
    >
      <DetailSection title={t('detail.publicKey')}>
        {hasPublicKey(key) ? (
          <>
            <CodeBlock>{key.publicKey}</CodeBlock>
            <HelpText>{t('detail.publicHint')}</HelpText>
            <Button size="sm" className="self-start" onClick={() => void exportPublicKey(key, t)}>
              {t('detail.savePub')}
            </Button>
          </>
        ) : derived.isFetching ? (
          <HelpText>{t('detail.publicDeriving')}</HelpText>
        ) : (
          <Notice tone="warning">{t('detail.publicMissing')}</Notice>
        )}
      </DetailSection>
      <dl className="flex flex-col gap-3">
        <Fact label={t('detail.fingerprint')}>
          <span className="font-mono text-sm">{key.fingerprintSha256}</span>
        </Fact>
        <Fact label={t('detail.comment')}>{key.comment || t('detail.noComment')}</Fact>
        <Fact label={t('detail.privateKey')}>
          {t(key.keyType === 'hardware' ? 'detail.privateHardware' : 'detail.privateStored')}
        </Fact>
        <Fact label={t('detail.passphrase')}>
          {t(
            key.encrypted
              ? key.hasPassphrase
                ? 'detail.passphraseSaved'
                : 'detail.passphraseAsk'
              : 'detail.passphraseNone',
          )}
        </Fact>
      </dl>
      <CertificateAuthoritySection keyRow={stored} readOnly={readOnly} />
      {hasPublicKey(stored) && <StepCaSection keyRow={stored} readOnly={readOnly} />}
      <UsedBy keyId={key.id} reveal={actions.reveal} />
    </ItemDetail>
  )
}

function UsedBy({ keyId, reveal }: { keyId: string } & Pick<KeychainActions, 'reveal'>) {
  const { t } = useTranslation('keychain')
  const { data: identities } = useIdentities()
  const { data: hosts } = useHosts()
  const { data: certificates } = useCertificates()
  const users = useMemo(() => {
    if (!identities || !hosts || !certificates) return undefined
    const usage = keyUsage([keyId], identities, hosts)
    return [...usage.identities, ...usage.hosts, ...certificates.filter((certificate) => certificate.keyId === keyId)]
  }, [keyId, identities, hosts, certificates])

  function labelOf(user: Host | IdentityView | CertificateView): string {
    if (user.type === 'host') return t('detail.hostLink', { label: user.label, address: user.address })
    if (user.type === 'identity') return t('detail.identityLink', { label: user.label, username: user.username })
    return t('detail.certificateLink', { label: itemName(user) })
  }

  return (
    <DetailSection title={t('detail.usedBy')}>
      {users && (
        <UsageList
          links={users}
          label={labelOf}
          onOpen={({ type, id }) => (type === 'host' ? showHost(id) : reveal(TAB_OF[type], id))}
          empty={t('detail.usedByNone')}
        />
      )}
    </DetailSection>
  )
}
