import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { FleetTargetPicker } from '../../../fleet/FleetTargetPicker.tsx'
import { type FleetTargets, fleetHosts, fleetRequest, hasTooMany, tickedTargets } from '../../../fleet/targets.ts'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { toast } from '../../../kit/layers/toast.ts'
import { updateEntity, useHosts, useTags, useViewOnly } from '../../../state/entities.ts'
import type { Snippet, SnippetValues } from '../../../workspace/snippets/sending.ts'
import { TERMINALS_MAX, runInNewTerminals } from './open-terminals.ts'
import { askForRun } from './store.ts'

interface RunOnHostsDialogProps {
  snippet: Snippet
  values: SnippetValues
  /** Called with the started run, whose results can then be shown. */
  onRun: (runId: string) => void
  onClose: () => void
}

export function RunOnHostsDialog({ snippet, values, onRun, onClose }: RunOnHostsDialogProps) {
  const { t } = useTranslation('snippets')
  const { data: hosts = [] } = useHosts()
  const { data: tags = [] } = useTags()
  const [targets, setTargets] = useState(() => savedTargets(snippet))
  const [output, setOutput] = useState<'terminals' | 'results'>('terminals')
  const [isKept, setKept] = useState(false)
  const canKeep = !useViewOnly(snippet.vaultId)
  const picked = useMemo(() => fleetHosts(targets, hosts), [targets, hosts])
  const count = picked.length
  const isOverTerminals = output === 'terminals' && count > TERMINALS_MAX

  const isComplete = count > 0 && !isOverTerminals && !hasTooMany(targets)
  const { submit, canSubmit, isBusy, error } = useSubmit(isComplete, async () => {
    // Some saved hosts may have been deleted since.
    const chosen = targets.mode === 'tags' ? targets : tickedTargets(picked.map(({ id }) => id))
    if (isKept) await keepTargets(snippet, chosen)
    if (output === 'terminals') {
      await runInNewTerminals(snippet, values, picked)
      return onClose()
    }
    const request = { snippetId: snippet.id, values, ...fleetRequest(chosen) }
    onRun(await askForRun(() => invoke('fleet.run.start', request)))
  })

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('runOnHosts.title', { name: snippet.name })}
      submitLabel={t('runOnHosts.run')}
      submitDisabled={!canSubmit}
      busy={isBusy}
      error={isOverTerminals ? t('runOnHosts.tooManyTerminals', { max: TERMINALS_MAX }) : error}
      onSubmit={submit}
    >
      <FleetTargetPicker value={targets} onChange={setTargets} hosts={hosts} tags={tags} help="snippetRun.hosts" />
      <Field label={t('runOnHosts.output')} htmlFor="run-output" help="snippetRun.output">
        <SegmentedControl
          aria-label={t('runOnHosts.output')}
          value={output}
          options={[
            { value: 'terminals', label: t('runOnHosts.openTerminals') },
            { value: 'results', label: t('runOnHosts.collectResults') },
          ]}
          onChange={setOutput}
        />
      </Field>
      {canKeep && (
        <Checkbox
          label={t('runOnHosts.saveTargets')}
          help="snippetRun.saveTargets"
          checked={isKept}
          onCheckedChange={setKept}
        />
      )}
    </FormDialog>
  )
}

const savedTargets = ({ targetHostIds, targetTagRule }: Snippet): FleetTargets =>
  targetTagRule ? { mode: 'tags', rule: targetTagRule } : tickedTargets(targetHostIds)

/** An error does not stop the run. A shared snippet, for example, cannot store hosts of another vault. */
async function keepTargets(snippet: Snippet, targets: FleetTargets): Promise<void> {
  try {
    await updateEntity(snippet, (newest) => {
      const { targetTagRule: _, ...others } = newest
      return targets.mode === 'tags'
        ? { ...others, targetHostIds: [], targetTagRule: targets.rule }
        : { ...others, targetHostIds: [...targets.hostIds] }
    })
  } catch (error) {
    toast({ title: messageOf(error), variant: 'error' })
  }
}
