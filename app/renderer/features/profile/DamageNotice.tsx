/*
 * Asks the main process whether stored data was damaged and shows a notice until it reports
 * nothing. Only if there is damage does a second query look for a backup to offer.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { joinSentences } from '../../format/sentences.ts'
import { openSettingsSection } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { attempt } from '../../kit/layers/toast.ts'

/** Says what is missing because the stored data was damaged, and offers the newest backup. */
export function DamageNotice() {
  const { t } = useTranslation('profile')
  // Part of the library's queries, so that it is asked again after a restore.
  const { data: damage, refetch } = useQuery({
    queryKey: ['entities', 'host', 'damage'],
    queryFn: () => invoke('profile.damage'),
  })
  const { data: newest } = useQuery({
    queryKey: ['snapshots', 'newest'],
    // The first snapshot in the list that contains anything. Null stands for none, as a query
    // function must not return undefined.
    queryFn: async () => (await invoke('snapshots.list')).find(({ counts }) => counts.total > 0) ?? null,
    enabled: Boolean(damage),
  })
  if (!damage) return null

  const { isLost, damaged, newer } = damage
  // With `newer` alone, a backup is not offered: not lost, 0 damaged and 3 newer gives the other
  // title, one sentence and only the dismiss button.
  const offered = isLost || damaged > 0 ? newest : undefined
  // Asks again rather than hiding the notice itself, so it disappears only when the main process
  // no longer reports damage.
  const dismiss = () => void attempt(() => invoke('profile.dismissDamage')).then(() => refetch())
  return (
    <div className="shrink-0 border-b px-4 py-2">
      <Notice
        tone="warning"
        title={t(isLost || damaged > 0 ? 'damage.title' : 'damage.newerTitle')}
        action={
          <div className="flex gap-2">
            {offered && (
              <Button variant="primary" onClick={() => openSettingsSection('backups')}>
                {t('damage.backups')}
              </Button>
            )}
            <Button onClick={dismiss}>{t('damage.dismiss')}</Button>
          </div>
        }
      >
        {joinSentences(
          isLost && t('damage.lost'),
          damaged > 0 && t('damage.damaged', { number: damaged }),
          newer > 0 && t('damage.newer', { number: newer }),
          offered
            ? t('damage.newest', { date: formatDate(offered.createdAt, DATE_AND_TIME), number: offered.counts.hosts })
            : undefined,
        )}
      </Notice>
    </div>
  )
}
