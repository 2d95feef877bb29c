import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { publicKeyBody } from '#core-model/keys/public-key-line'
import { invoke } from '../../../bridge.ts'
import { type KeyView, isSecurityKeyType } from '../../../keys/key-facts.ts'
import { copyText } from '../../../kit/clipboard.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { DetailSection } from '../../../kit/screens/DetailSection.tsx'
import { MakeCaDialog } from './MakeCaDialog.tsx'
import { SignCertDialog } from './SignCertDialog.tsx'
import { HOUR_SEC } from './signing.ts'
import { TrustHostCaDialog } from './TrustHostCaDialog.tsx'

const DIALOGS = { make: MakeCaDialog, sign: SignCertDialog, trust: TrustHostCaDialog }

export function CertificateAuthoritySection({ keyRow, readOnly }: { keyRow: KeyView; readOnly: boolean }) {
  const { t } = useTranslation('keychain')
  const [shown, show] = useState<keyof typeof DIALOGS>()
  const { id: keyId, label, ca, keyType } = keyRow
  const canSign = keyRow.hasPrivateKey && keyType !== 'hardware' && !isSecurityKeyType(keyType)
  const ShownDialog = shown && DIALOGS[shown]

  async function remove() {
    if (await attempt(() => invoke('ca.remove', { keyId })))
      toast({ title: t('ca.removed', { label }), variant: 'success' })
  }

  return (
    <DetailSection title={t('ca.title')}>
      {ca ? (
        <>
          <p className="wrap-anywhere">
            {t('ca.on', { hours: Math.round(ca.maxValiditySec / HOUR_SEC), serial: ca.lastSerial })}
          </p>
          <HelpText>{t('ca.lineHint')}</HelpText>
          <div className="flex flex-wrap gap-2">
            {!readOnly && (
              <Button size="sm" variant="primary" onClick={() => show('sign')}>
                {t('ca.sign')}
              </Button>
            )}
            <Button size="sm" onClick={() => void copyText(trustedKeyLine(keyRow), t('ca.copied'))}>
              {t('ca.copyLine')}
            </Button>
            {!readOnly && (
              <>
                <Button size="sm" onClick={() => show('trust')}>
                  {t('ca.trust')}
                </Button>
                <Button size="sm" onClick={() => show('make')}>
                  {t('ca.change')}
                </Button>
                <Button size="sm" variant="caution" onClick={() => void remove()}>
                  {t('ca.remove')}
                </Button>
              </>
            )}
          </div>
        </>
      ) : (
        <>
          <HelpText>{t(canSign ? 'ca.off' : 'ca.hardware')}</HelpText>
          {canSign && !readOnly && (
            <Button size="sm" className="self-start" onClick={() => show('make')}>
              {t('ca.make')}
            </Button>
          )}
        </>
      )}
      {ShownDialog && <ShownDialog keyRow={keyRow} onClose={() => show(undefined)} />}
    </DetailSection>
  )
}

/**
 * A line for a server's TrustedUserCAKeys file. A line break in a label, which may be a teammate's, would add a second
 * key.
 */
const trustedKeyLine = ({ publicKey, label }: KeyView): string =>
  `${publicKeyBody(publicKey)} ${label.replace(/\p{Cc}+/gu, ' ')}`
