import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { MISSING } from '../../../format/dates.ts'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { rowClass } from '../../../kit/styles.ts'

/** The number that teammates compare with the one they are shown for this account. */
export function MySafetyNumberRow() {
  const { t } = useTranslation('account')
  const { data } = useMySafetyNumber()
  return (
    <div className={rowClass}>
      <RowText
        label={t('trust.yourSafetyNumber')}
        description={t('trust.yourSafetyNumberHint')}
        help="teams.safetyNumber"
      />
      <span className="font-mono select-text">{data?.safetyNumber ?? MISSING}</span>
    </div>
  )
}

export const useMySafetyNumber = () =>
  useQuery({ queryKey: ['account', 'safetyNumber'], queryFn: () => invoke('account.safetyNumber') })
