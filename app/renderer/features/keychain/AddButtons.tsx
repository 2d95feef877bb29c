/*
 * Offers the ways to add an item to the keychain, for the tab that is open. The header and the
 * empty section share one hook, which turns the `BUTTONS` table into buttons that open a form of
 * the given kind. The hook returns the primary button first, and the header reverses that order.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../kit/controls/Button.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { PlusIcon } from '../../kit/icons.tsx'
import type { KeychainActions } from './actions.ts'
import { ITEM_ICONS } from './icons.ts'
import type { ListTab } from './items.ts'

interface AddButtonsProps extends Pick<KeychainActions, 'open'> {
  tab: ListTab
  hasKeys: boolean
}

/** For the header, where the primary button comes last. */
export function AddButtons(props: AddButtonsProps) {
  return useAddButtons(props).toReversed()
}

export function EmptySection({ toKeys, ...props }: AddButtonsProps & { toKeys: () => void }) {
  const { t } = useTranslation('keychain')
  const buttons = useAddButtons(props)
  // Only the certificates tab without keys gives no buttons, because each row of `BUTTONS` has at
  // least one. The section then explains that a key is needed and links to the keys.
  const needsKey = buttons.length === 0
  const Picture = ITEM_ICONS[props.tab]
  return (
    <EmptyState
      icon={<Picture />}
      title={t(`${props.tab}.empty`)}
      description={t(needsKey ? 'certificates.emptyNoKeys' : `${props.tab}.emptyBody`)}
      action={
        needsKey ? (
          <Button variant="primary" onClick={toKeys}>
            {t('certificates.toKeys')}
          </Button>
        ) : (
          buttons
        )
      }
    />
  )
}

/**
 * The first entry of each tab becomes the primary button and gets the plus icon, so the order
 * matters. Each pair holds the kind passed to `open` and the key of the label.
 */
const BUTTONS = {
  keys: [
    ['generate', 'keys.generate'],
    ['import', 'keys.import'],
    ['securityKey', 'keys.importSecurityKey'],
  ],
  identities: [['identity', 'identities.add']],
  certificates: [['certificate', 'certificates.attach']],
} as const

function useAddButtons({ tab, hasKeys, open }: AddButtonsProps) {
  const { t } = useTranslation('keychain')
  if (tab === 'certificates' && !hasKeys) return []
  return BUTTONS[tab].map(([kind, label], at) => (
    <Button key={kind} variant={at === 0 ? 'primary' : 'secondary'} onClick={() => open({ kind })}>
      {at === 0 && <PlusIcon />}
      {t(label)}
    </Button>
  ))
}
