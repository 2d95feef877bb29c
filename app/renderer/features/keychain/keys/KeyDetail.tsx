/*
 * Shows one stored key: its public key, fingerprint, comment, how its secrets are kept, its
 * certificate sections and where it is used. When the stored row has no public key, a query asks
 * the main process to derive it, and the result is merged into a copy of the row. That copy feeds
 * most of the view, while the certificate sections get the stored row itself.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { type KeyView, hasPublicKey, keyTypeLabel } from '../../../keys/key-facts.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { DetailSection } from '../../../kit/screens/DetailSection.tsx'
import { exportPublicKey, itemActions } from '../actions.ts'
import { CertificateAuthoritySection } from '../authority/CertificateAuthoritySection.tsx'
import { StepCaSection } from '../authority/StepCaSection.tsx'
import { type DetailProps, ItemDetail } from '../ItemDetail.tsx'
import { UsedBy } from '../UsedBy.tsx'

/**
 * Picks from the actions that itemActions returns. The buttons keep the order of that list, not
 * the order given here.
 */
const BUTTON_IDS = ['install', 'export', 'delete']

export function KeyDetail({ keyRow: stored, actions, readOnly }: DetailProps & { keyRow: KeyView }) {
  const { t } = useTranslation('keychain')
  // The main process saves the derived public key, unless the vault is view-only.
  const derived = useQuery({
    queryKey: ['keys.derivePublic', stored.id],
    // Runs only for a row without a public key whose private key is known to be present and is not
    // in hardware. With an infinite stale time, a cached result does not become stale by age, so
    // reopening the key can reuse it.
    queryFn: () => invoke('keys.derivePublic', { keyId: stored.id }),
    enabled: !hasPublicKey(stored) && stored.keyType !== 'hardware' && stored.hasPrivateKey === true,
    staleTime: Infinity,
  })
  // A stored public key wins over a derived one, and one made only of spaces counts as missing.
  // With neither, the result is an empty string, and the section shows the deriving text or the
  // warning. StepCaSection checks the stored row instead, so it stays hidden while the public key
  // exists only in this copy.
  const key = { ...stored, publicKey: stored.publicKey.trim() || (derived.data?.publicKey.trim() ?? '') }
  // Handed to ItemDetail as the edit action, but withheld when the item is read-only.
  const rename = { id: 'rename', label: t('detail.rename'), onSelect: () => actions.open({ kind: 'rename', key }) }

  return (
    <ItemDetail
      vaultId={key.vaultId}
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
      <UsedBy item={key} empty={t('detail.usedByNone')} reveal={actions.reveal} />
    </ItemDetail>
  )
}
