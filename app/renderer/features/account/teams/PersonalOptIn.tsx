/*
 * Shows one switch that adds a team's id to the person's opt-in setting or takes it out again. The
 * switch reads its position from that setting rather than from local state, and a change saves the
 * setting first and then invalidates the team policy queries.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { SettingsGroup } from '../../../kit/forms/SettingsGroup.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { queryClient } from '../../../state/queries.ts'
import { currentSettings, patchSettings, useSetting } from '../../../state/settings.ts'
import { explained } from './refusals.ts'

/** Applies a team's policies to the person's own records on this device as well. */
export function PersonalOptIn({ team }: { team: TeamView }) {
  const { t } = useTranslation('teamPolicy')
  const isOn = useSetting('policy.personalOptIn').includes(team.id)
  const { submit, error } = useSubmit(true, async (isWanted: boolean) => {
    // Reads the settings at the moment of the change and drops this team first, so an id is never
    // listed twice. With ['a', 'b'] and team 'a', switching on gives ['b', 'a'] and switching off
    // gives ['b'].
    const others = currentSettings()['policy.personalOptIn'].filter((id) => id !== team.id)
    await explained(patchSettings({ 'policy.personalOptIn': isWanted ? [...others, team.id] : others }))
    // Comes after the save, so that the refetch sees the new setting. It is not awaited, so the
    // submit ends without waiting for it.
    void queryClient.invalidateQueries({ queryKey: ['teams', 'policy'] })
  })
  return (
    <>
      <SettingsGroup>
        <SwitchRow
          label={t('optIn.label', { team: team.name })}
          help="teamAdmin.personalOptIn"
          value={isOn}
          onValueChange={submit}
        />
      </SettingsGroup>
      {error && <ErrorText>{error}</ErrorText>}
    </>
  )
}
