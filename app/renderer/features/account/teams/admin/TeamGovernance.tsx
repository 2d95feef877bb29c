/*
 * Shows a team's governance settings as switches and a delay picker, and lets the owner change and
 * save them. State holds just the fields that were edited; what is drawn is the signed governance
 * with those edits laid over it. A save reads the team's state again, puts the edits on top of
 * that newest governance, sends the result through the bridge and then refreshes the team queries.
 * When another epoch arrives, edits that the signed state now contains fall away and the others
 * stay.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamGovernanceView } from '#core-model/account/team-views'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { FieldContext } from '../../../../kit/controls/field-context.ts'
import { Select } from '../../../../kit/controls/Select.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { RowText } from '../../../../kit/forms/RowText.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { SwitchRow } from '../../../../kit/forms/SwitchRow.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { choiceRowClass } from '../../../../kit/styles.ts'
import { refreshTeams, readTeamState } from '../team-queries.ts'
import { explained } from '../refusals.ts'

/**
 * Each name serves as a field of the governance, as a translation key (also with "Hint" at its
 * end) and as a help topic, so a new switch needs all of these.
 */
const SWITCHES = ['adminsMayDeleteVaults', 'deleteApproval', 'relaxApproval'] as const

/** In minutes. A signed state allows no other values. */
const RELAX_DELAYS = [0, 15, 60, 240, 1440]

/**
 * Holds a field only if it differed from the signed value when last compared, so an empty object
 * means that there is nothing to save.
 */
type Edits = Partial<TeamGovernanceView>

export interface TeamGovernanceProps {
  teamId: string
  /** The epoch of the signed state that the other props come from. */
  epoch: number | null
  governance: TeamGovernanceView
  isOwner: boolean
}

/** What the owner allows admins and roles to do without approval. */
export function TeamGovernance({ teamId, epoch, governance, isOwner }: TeamGovernanceProps) {
  const { t } = useTranslation('teamPolicy')
  const hintId = useId()
  const [edits, setEdits] = useState<Edits>({})
  const [seenEpoch, setSeenEpoch] = useState(epoch)
  // Setting state during render makes React render again before it paints, so outdated edits are
  // not shown. The condition prevents an endless loop. Example: if deleteApproval was edited to
  // true and the new state already has true, no edit is left and the save button is disabled.
  if (seenEpoch !== epoch) {
    setSeenEpoch(epoch)
    setEdits(differing(edits, governance))
  }
  const draft = { ...governance, ...edits }
  const isChanged = Object.keys(edits).length > 0
  // Compares with the signed value at every change, so switching something on and off again leaves
  // no edit behind.
  const edit = (change: Edits) => setEdits(differing({ ...edits, ...change }, governance))

  // Later spreads win: the newest read replaces the props, and the edits replace both. A change
  // that someone else made to a field not edited here is therefore kept. If the read fails,
  // nothing is sent, but the queries are still refreshed.
  const { submit, isBusy, error } = useSubmit(isChanged, () =>
    explained(
      readTeamState(teamId).then((newest) =>
        invoke('teams.governance.set', { teamId, governance: { ...governance, ...newest.governance, ...edits } }),
      ),
    ).finally(refreshTeams),
  )

  const { relaxDelayMinutes: signedDelay } = governance
  // The picker needs an option for the current value, so a signed delay outside the list is added
  // at the end: 30 would give 0, 15, 60, 240, 1440, 30.
  const delays = RELAX_DELAYS.includes(signedDelay) ? RELAX_DELAYS : [...RELAX_DELAYS, signedDelay]
  const disabled = !isOwner || isBusy
  return (
    <section aria-label={t('governance.title')} className="flex flex-col gap-3">
      <Group title={t('governance.title')} description={t(isOwner ? 'governance.hint' : 'governance.readOnly')}>
        {SWITCHES.map((name) => (
          <SwitchRow
            key={name}
            label={t(`governance.${name}`)}
            description={t(`governance.${name}Hint`)}
            help={`teamAdmin.${name}`}
            disabled={disabled}
            value={draft[name]}
            onValueChange={(value) => edit({ [name]: value })}
          />
        ))}
        <div {...helpScope} className={choiceRowClass}>
          <RowText
            label={t('governance.relaxDelay')}
            description={t(draft.relaxApproval ? 'governance.relaxDelayWithApproval' : 'governance.relaxDelayHint')}
            help="teamAdmin.relaxDelay"
            descriptionId={hintId}
          />
          <FieldContext value={{ describedBy: hintId, invalid: false, required: false }}>
            <Select
              className="w-36"
              aria-label={t('governance.relaxDelay')}
              disabled={disabled}
              value={String(draft.relaxDelayMinutes)}
              options={delays.map((minutes) => ({ value: String(minutes), label: delayLabel(minutes) }))}
              onValueChange={(minutes) => edit({ relaxDelayMinutes: Number(minutes) })}
            />
          </FieldContext>
        </div>
      </Group>
      {error && <ErrorText>{error}</ErrorText>}
      {isOwner && (
        <div className="flex flex-wrap gap-2">
          <Button variant="primary" busy={isBusy} disabled={!isChanged} onClick={() => submit()}>
            {t('governance.save')}
          </Button>
          <Button disabled={isBusy || !isChanged} onClick={() => setEdits({})}>
            {t('editor.discard')}
          </Button>
        </div>
      )}
    </section>
  )

  // Zero has its own text, 15 is given in minutes, and from 60 on the unit is hours: 240 gives a
  // count of 4, and 1440 a count of 24. The count lets i18next choose the plural form.
  function delayLabel(minutes: number): string {
    if (minutes === 0) return t('governance.noDelay')
    if (minutes < 60) return t('governance.minutes', { count: minutes })
    return t('governance.hours', { count: minutes / 60 })
  }
}

/** Only the edits that differ from the signed state. */
function differing(edits: Edits, governance: TeamGovernanceView): Edits {
  const names = Object.keys(edits) as (keyof TeamGovernanceView)[]
  // An empty list drops the field, and a list with one pair keeps it, because flatMap flattens one
  // level. Example: a delay of 60 and relaxApproval true, against a signed 60 and false, leave
  // only relaxApproval.
  return Object.fromEntries(names.flatMap((name) => (edits[name] === governance[name] ? [] : [[name, edits[name]]])))
}
