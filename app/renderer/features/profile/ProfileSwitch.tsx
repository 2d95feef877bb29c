/*
 * Lists the profiles that are not active and asks the main process to switch to the chosen one.
 * The list comes from useProfiles, and a click sends that profile's id through the mutation. While
 * the request runs every button is disabled, and a failure shows its message below them.
 */
import { useMutation } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { useProfiles } from '../../state/profiles.ts'
import { useIsAnyConnected } from '../../workspace/status.ts'

/** The other profiles, for while this one is closed: a lost passphrase or damage must not close them, too. */
export function ProfileSwitch() {
  const { t } = useTranslation('profile')
  const hasSessions = useIsAnyConnected()
  const { data } = useProfiles()
  // After a success, the main process reloads the page.
  const { mutate, isPending, error } = useMutation({ mutationFn: (id: string) => invoke('profiles.switch', { id }) })
  // While data has not loaded this falls back to an empty list, so the next check hides the
  // section.
  const others = data?.filter(({ active }) => !active) ?? []
  if (others.length === 0) return null
  // The empty object stands in when no profile is active, which leaves own as an empty string.
  const { name: own = '' } = data?.find(({ active }) => active) ?? {}
  return (
    <section className="flex flex-col gap-2 border-t pt-4">
      <p className="wrap-anywhere text-muted">{t('current', { name: own })}</p>
      <h2 className="font-semibold">{t('switch')}</h2>
      {hasSessions && <p className="text-sm text-muted">{t('switchEnds')}</p>}
      <div className="flex flex-wrap gap-2">
        {others.map(({ id, name }) => (
          <Button key={id} disabled={isPending} className="max-w-full truncate" onClick={() => mutate(id)}>
            {name}
          </Button>
        ))}
      </div>
      {error && <ErrorText>{messageOf(error)}</ErrorText>}
    </section>
  )
}
