/*
 * Draws one settings row with the person's own safety number; until the query has data, the number
 * component is given undefined and has to cope with that.
 */
import { useTranslation } from 'react-i18next'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { rowClass } from '../../../kit/styles.ts'
import { SafetyNumber } from '../teams/SafetyNumber.tsx'
import { useMySafetyNumber } from '../teams/trust-queries.ts'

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
      <SafetyNumber value={data?.safetyNumber} />
    </div>
  )
}
