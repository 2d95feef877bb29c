import { useTranslation } from 'react-i18next'
import type { AccountStatus } from '#core-model/account/account-records'
import { Group } from '../../../kit/forms/Group.tsx'
import { NavRow } from '../../../kit/forms/NavRow.tsx'
import type { SubPageId } from '../sub-page.ts'
import { SHOWN_SUB_PAGES, SUB_PAGE_TITLES } from '../sub-pages.ts'

interface SignedInPageProps {
  status: AccountStatus
  /** The sub-page that the person comes back from. */
  from: SubPageId | undefined
  onOpen: (id: SubPageId) => void
  onLoggedOut: () => void
}

export function SignedInPage({ from, onOpen }: SignedInPageProps) {
  const { t } = useTranslation('account')
  return (
    <Group title={t('manage.title')}>
      {SHOWN_SUB_PAGES.map((id) => (
        <NavRow
          key={id}
          label={t(SUB_PAGE_TITLES[id])}
          description={t(`manage.${id}Hint`)}
          autoFocus={id === from}
          onSelect={() => onOpen(id)}
        />
      ))}
    </Group>
  )
}
