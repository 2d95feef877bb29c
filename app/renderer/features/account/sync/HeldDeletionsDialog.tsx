/*
 * Asks what to do with deletions that a sync is holding back, and sends the answer to the main
 * process. The outer component decides whether the question is visible, from the shared sync state
 * and a local flag for "already answered". The inner one collects vault and people names, counts
 * the affected records by type and submits the choice.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { HeldDeletions } from '#core-model/account/sync-records'
import { isSharedVault } from '#core-model/records/approvals'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { takesKeys } from '../../../kit/layers/focus.ts'
import { UnaskedDialog } from '../../../kit/layers/UnaskedDialog.tsx'
import { useVaults } from '../../../state/entities.ts'
import { useTeams } from '../../../state/queries.ts'
import { useSyncState } from '../../../state/sync.ts'
import { nameOf } from '../teams/team.ts'

/** A sync would delete many records here, and waits for the person's decision. */
export function HeldDeletionsDialog() {
  const held = useSyncState()?.held
  const [isAnswered, setAnswered] = useState(false)
  // The dialog closes as soon as it is answered. Once the new state has arrived, it may open again.
  if (isAnswered && !held) setAnswered(false)
  // The flag hides the question in the time between the accepted answer and the arrival of a state
  // without held deletions.
  return held && !isAnswered ? <HeldQuestion held={held} onAnswered={() => setAnswered(true)} /> : null
}

function HeldQuestion({ held, onAnswered }: { held: HeldDeletions; onAnswered: () => void }) {
  const { t } = useTranslation('account')
  // Until the vaults have loaded, and for ids that match no known vault, there is simply no name.
  // With no names at all the paragraph about vaults is left out, while the counts below still
  // appear.
  const vaults = (useVaults().data ?? []).filter(({ id }) => held.vaultIds.includes(id))
  const members = useTeams().data?.flatMap((team) => team.members)
  // What is not shared, only the person's own devices can delete.
  const people = members && vaults.some(isSharedVault) ? held.deletedBy.map((id) => nameOf({ members }, id)) : []
  // Both buttons share this one submit, so isBusy disables them together and the opposite choice
  // cannot be sent while the first is under way.
  const { submit, isBusy } = useSubmit(true, (choice: 'apply' | 'keep') =>
    attempt(async () => {
      // onAnswered runs only after this succeeds. If the request fails, the dialog stays open and
      // the person can choose again.
      await invoke('sync.resolveHeld', { choice })
      onAnswered()
    }),
  )
  return (
    <UnaskedDialog
      title={t('held.title')}
      description={t('held.body')}
      footer={
        <>
          <span className="flex items-center gap-1" {...helpScope}>
            <Button variant="danger" disabled={isBusy} onClick={() => submit('apply')}>
              {t('held.apply')}
            </Button>
            <InfoTip help="sync.removeHere" />
          </span>
          <span className="flex items-center gap-1" {...helpScope}>
            <Button {...takesKeys} variant="primary" disabled={isBusy} onClick={() => submit('keep')}>
              {t('held.keep')}
            </Button>
            <InfoTip help="sync.keepLocal" />
          </span>
        </>
      }
    >
      {vaults.length > 0 && (
        <p>
          {t(people.length > 0 ? 'held.vaultsBy' : 'held.vaults', {
            vaults: listed(vaults.map(({ name }) => name)),
            people: listed(people),
          })}
        </p>
      )}
      <ul className="list-disc pl-5">
        {heldLines(held).map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
      <HelpText>{t('held.snapshot')}</HelpText>
    </UnaskedDialog>
  )
}

const listed = (names: readonly string[]): string => new Intl.ListFormat(i18n.language).format(names)

/**
 * Each entry completes a text key under account:held.type, so a type added here needs a text of
 * that name.
 */
const NAMED = ['host', 'group', 'identity', 'key', 'snippet', 'known_host', 'port_forward_rule'] as const

/** One line for each common type of record, and one for all others. */
function heldLines({ byType }: HeldDeletions): string[] {
  // With host 3 of 10, and two types not in NAMED at 1 of 4 and 2 of 6, the result is a line for
  // hosts and one for the others with 3 of 10.
  const lines: string[] = []
  const others = { remove: 0, of: 0 }
  for (const [type, { remove, of }] of Object.entries(byType)) {
    const named = NAMED.find((known) => known === type)
    // Using the found literal instead of the plain string lets the text key be type checked. The
    // plural form follows the total, not the number removed.
    if (named) lines.push(i18n.t(`account:held.type.${named}`, { remove, of, count: of }))
    else {
      others.remove += remove
      others.of += of
    }
  }
  if (others.remove > 0) lines.push(i18n.t('account:held.type.other', { ...others, count: others.of }))
  return lines
}
