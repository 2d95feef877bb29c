/*
 * Shows the stored facts of one certificate, with warnings that depend on the given time. The
 * certificate and its key are separate records, so the view also works when the key cannot be
 * found. Empty values are given a meaning on screen: no principals reads as any principal, and a
 * time of 0 as no limit.
 */
import { useTranslation } from 'react-i18next'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { type CertificateView, type KeyView, certStatus } from '../../../keys/key-facts.ts'
import { Fact } from '../../../kit/display/Fact.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { itemActions } from '../actions.ts'
import { type DetailProps, ItemDetail, KeyLink } from '../ItemDetail.tsx'

interface CertificateDetailProps extends DetailProps {
  certificate: CertificateView
  /**
   * Undefined when the key is missing; the title then does without its label, and a note that it
   * was deleted replaces the link.
   */
  keyRow: KeyView | undefined
  /**
   * Passed in so that the status and the check for a future start use the same moment. It must be
   * in the unit of the certificate's times.
   */
  now: number
}

export function CertificateDetail({ certificate, keyRow, now, actions, readOnly }: CertificateDetailProps) {
  const { t } = useTranslation(['keychain', 'common'])
  const { keyId, keyIdField, certType, principals, validAfter, validBefore, serial, caFingerprintSha256 } = certificate
  const status = certStatus(validBefore, now)
  // Serves both ends of the validity. Without the case for 0, an open end would be formatted as a
  // date in 1970.
  const when = (time: number) => (time === 0 ? t('certificates.forever') : formatDate(time, DATE_AND_TIME))
  // The title skips an empty key ID, then tries the key's label and ends with the type. The
  // warning about a future start looks at validAfter and is independent of the status, which is
  // worked out from validBefore alone.
  return (
    <ItemDetail
      vaultId={certificate.vaultId}
      title={keyIdField || (keyRow?.label ?? certType)}
      subtitle={t(`certificates.typeLabel.${certType}`)}
      buttons={itemActions(certificate, readOnly, actions, t)}
      actions={actions}
      readOnly={readOnly}
    >
      {status === 'expired' && <Notice tone="danger">{t('certificates.expiredWarning')}</Notice>}
      {validAfter > now && <Notice tone="warning">{t('certificates.notYetValid')}</Notice>}
      {status === 'expiring' && <Notice tone="warning">{t('certificates.expiringSoon')}</Notice>}
      <dl className="flex flex-col gap-3">
        <Fact label={t('certificates.detail.key')}>
          {keyRow ? (
            <KeyLink label={keyRow.label} onClick={() => actions.reveal('keys', keyId)} />
          ) : (
            t('common:field.deleted')
          )}
        </Fact>
        <Fact label={t('certificates.detail.principals')}>
          {principals.join(', ') || t('certificates.anyPrincipal')}
        </Fact>
        <Fact label={t('certificates.detail.validity')}>
          {t('certificates.validity', { from: when(validAfter), until: when(validBefore) })}
        </Fact>
        <Fact label={t('certificates.detail.serial')}>{serial || '-'}</Fact>
        <Fact label={t('certificates.detail.ca')}>
          <span className="font-mono text-sm">{caFingerprintSha256 || '-'}</span>
        </Fact>
      </dl>
    </ItemDetail>
  )
}
