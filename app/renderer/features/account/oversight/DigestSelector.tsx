/*
 * Lets the owner choose how often the team's digest is mailed and shows when the last one went
 * out. The setting is read through a query, and a change writes the server's answer back into the
 * same cache entry. The select is locked while the setting is loading, while a change is being
 * saved, or when the server has no mail.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import type { DigestFrequency, TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Select } from '../../../kit/controls/Select.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { attempt } from '../../../kit/layers/toast.ts'
import { choiceRowClass } from '../../../kit/styles.ts'
import { useServerMail } from '../teams/server-mail.ts'

/** The owner's row: how often the server mails a summary of what happened in the team's vaults. */
export function DigestSelector({ team: { id: teamId } }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  // The team id is part of the key, so teams do not share an entry. Reading and writing have to
  // use the same key, or a change would not reach the row.
  const queryKey = ['teams', 'digest', teamId]
  const { data: digest } = useQuery({ queryKey, queryFn: () => invoke('teams.digest.get', { teamId }) })
  const hasMail = useServerMail()
  // The error of the submit is not read here, because failures are left to attempt.
  const { submit, isBusy } = useSubmit(true, (frequency: DigestFrequency) =>
    attempt(async () => {
      // The call is awaited before the cache is touched, so a failed change leaves the old
      // frequency selected. After a success no second read is needed.
      client.setQueryData(queryKey, await invoke('teams.digest.set', { teamId, frequency }))
    }),
  )
  // The time of the last mail needs both working mail and a digest already sent; otherwise the
  // description is a hint or says that mail is missing.
  return (
    <div {...helpScope} className={choiceRowClass}>
      <RowText
        label={t('teams.digest')}
        help="teams.digest"
        description={
          hasMail && digest?.lastSentAt
            ? t('teams.digestLastSent', { date: formatDate(digest.lastSentAt, DATE_AND_TIME) })
            : t(hasMail ? 'teams.digestHint' : 'teams.digestNoMail')
        }
      />
      <Select
        className="w-40"
        aria-label={t('teams.digest')}
        disabled={!digest || isBusy || !hasMail}
        options={[
          { value: 'off', label: t('teams.digestOff') },
          { value: 'daily', label: t('teams.digestDaily') },
          { value: 'weekly', label: t('teams.digestWeekly') },
        ]}
        value={digest?.frequency ?? ''}
        onValueChange={(frequency) => submit(frequency as DigestFrequency)}
      />
    </div>
  )
}
