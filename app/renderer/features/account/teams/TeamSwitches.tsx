/*
 * Shows two team requirements as switches that send each change at once, without a save button.
 * Each switch has its own submit state, so an error appears under the switch that caused it. The
 * position comes from the `team` prop and not from local state, so it follows the team data that
 * `refreshTeams` is called to renew.
 */
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { SettingsGroup } from '../../../kit/forms/SettingsGroup.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { refreshTeams } from './trust-queries.ts'
import { explained } from './refusals.ts'

interface TeamSwitchesProps {
  team: TeamView
  isOwner: boolean
}

/** Requirements for members of a team without signed policies. */
export function TeamSwitches(props: TeamSwitchesProps) {
  return (
    <SettingsGroup>
      <TeamSwitch name="require2fa" {...props} />
      <TeamSwitch name="recordSessions" {...props} />
    </SettingsGroup>
  )
}

/**
 * `name` is at once the team's field, the key in the request and the end of the translation and
 * help keys, so it must match in all of them.
 */
function TeamSwitch({ name, team, isOwner }: TeamSwitchesProps & { name: 'require2fa' | 'recordSessions' }) {
  const { t } = useTranslation('account')
  const { submit, error } = useSubmit(true, async (isOn: boolean) => {
    // A rejected update skips the refresh.
    await explained(invoke('teams.update', { teamId: team.id, [name]: isOn }))
    refreshTeams()
  })
  return (
    <div>
      <SwitchRow
        label={t(`teams.${name}`)}
        help={`teams.${name}`}
        disabled={!isOwner}
        value={team[name] === true}
        onValueChange={submit}
      />
      {error && (
        <ErrorText small className="px-3 pb-2">
          {error}
        </ErrorText>
      )}
    </div>
  )
}
