/*
 * Draws one list row for a key, an identity or a certificate. The item's type picks one of three
 * functions that turn the record into a title, badges and secondary texts, and the result is
 * spread over the shared list row together with the props that came from the record list.
 * Identities and certificates hold only the id of their key, so the key map is needed to show its
 * label.
 */
import type { TFunction } from 'i18next'
import { useTranslation } from 'react-i18next'
import { labelled } from '../../format/labelled.ts'
import {
  type CertificateView,
  type IdentityView,
  type KeyView,
  certStatus,
  isSecurityKeyType,
  keyTypeLabel,
} from '../../keys/key-facts.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { type ListRowProps, ListRow } from '../../kit/screens/ListRow.tsx'
import type { RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { ITEM_ICONS } from './icons.ts'
import { type KeychainItem, type KeysById, TAB_OF } from './items.ts'

interface ItemRowProps extends RecordRowProps {
  item: KeychainItem
  keys: KeysById
  now: number
  readOnly: boolean
}

type RowTexts = Pick<ListRowProps, 'badge' | 'subtitle' | 'monoSubtitle' | 'meta'> & { title: string }

export function ItemRow({ item, keys, now, readOnly, ...row }: ItemRowProps) {
  const { t } = useTranslation('keychain')
  const Picture = ITEM_ICONS[TAB_OF[item.type]]
  // The two checks narrow the type, so that the last branch can take the item as a certificate.
  const texts =
    item.type === 'key'
      ? keyTexts(item, t)
      : item.type === 'identity'
        ? identityTexts(item, keys, t)
        : certificateTexts(item, keys, now, t)
  // The order of the props matters. The texts override what the list passed in, and the badge set
  // last replaces the one from the texts, which is why it has to be drawn again inside the
  // fragment.
  return (
    <ListRow
      {...row}
      {...texts}
      menuLabel={t('list.actions', { label: texts.title })}
      leading={<GlyphTile glyph={<Picture />} />}
      badge={
        <>
          {texts.badge}
          {readOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>}
        </>
      }
    />
  )
}

function keyTexts(key: KeyView, t: TFunction<'keychain'>): RowTexts {
  // The saved or prompt text is chosen only for an encrypted key. Without encryption the text is
  // always the "none" one, whatever hasPassphrase says.
  return {
    title: key.label,
    badge: (
      <>
        <Badge tone="neutral">{keyTypeLabel(key)}</Badge>
        {isSecurityKeyType(key.keyType) && <Badge>{t('keys.securityKeyBadge')}</Badge>}
      </>
    ),
    subtitle: key.fingerprintSha256,
    monoSubtitle: true,
    meta: t(
      key.encrypted ? (key.hasPassphrase ? 'keys.passphraseSaved' : 'keys.passphrasePrompt') : 'keys.passphraseNone',
    ),
  }
}

function identityTexts(
  { label, username, keyId, hasPassword }: IdentityView,
  keys: KeysById,
  t: TFunction<'keychain'>,
): RowTexts {
  const key = keys.get(keyId ?? '')
  // A key id that is not in the map reads the same as no key at all.
  const login = key ? labelled(t('identities.key'), key.label) : t('identities.noKey')
  return { title: label, subtitle: username, meta: hasPassword ? `${login} · ${t('identities.withPassword')}` : login }
}

function certificateTexts(
  certificate: CertificateView,
  keys: KeysById,
  now: number,
  t: TFunction<'keychain'>,
): RowTexts {
  // The raw key id stands in for the label when the key is not in the map, so the title and the
  // meta line still have something to show.
  const keyLabel = keys.get(certificate.keyId)?.label ?? certificate.keyId
  const badges = {
    valid: undefined,
    expiring: <Badge tone="warning">{t('certificates.expiringSoon')}</Badge>,
    expired: <Badge tone="danger">{t('certificates.expired')}</Badge>,
  }
  // The fallbacks use || because an empty key id field, or an empty principal list joined to an
  // empty string, must also give way to the other text.
  return {
    title: certificate.keyIdField || keyLabel,
    badge: badges[certStatus(certificate.validBefore, now)],
    subtitle: certificate.principals.join(', ') || t('certificates.anyPrincipal'),
    meta: labelled(t('certificates.key'), keyLabel),
  }
}
