import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { FLEET_HOSTS_MAX } from '#core-model/hosts/fleet'
import type { Host, Tag } from '#core-model/hosts/hosts'
import { isForeign } from '#core-model/records/vault-records'
import { filledSnippet } from '#core-model/snippets/snippet-template'
import { invoke } from '../../../bridge.ts'
import { FleetTargetPicker } from '../../../fleet/FleetTargetPicker.tsx'
import { type FleetTargets, fleetHosts, fleetRequest, hasTooMany, tickedTargets } from '../../../fleet/targets.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { byId, updateEntity, useHosts, useTags, useViewOnly } from '../../../state/entities.ts'
import { MAX_PANES } from '../../../workspace/layout.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import { sendSize } from '../../../workspace/runtime/input.ts'
import { loadHostOverrides } from '../../../workspace/runtime/look.ts'
import { ensureRuntime } from '../../../workspace/runtime/runtime.ts'
import type { Snippet, SnippetValues } from '../../../workspace/snippets/sending.ts'
import { bindSession } from '../../../workspace/status.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { tabs } from '../../../workspace/tabs.ts'
import { askForRun } from './store.ts'
import { noteTerminalRun } from './TerminalRunBar.tsx'

interface RunOnHostsDialogProps {
  snippet: Snippet
  values: SnippetValues
  /** The hosts that were chosen before the snippet. */
  hostIds?: readonly string[]
  /** Called with the started run, whose results can then be shown. */
  onRun: (runId: string) => void
  onClose: () => void
}

export function RunOnHostsDialog({ snippet, values, hostIds, onRun, onClose }: RunOnHostsDialogProps) {
  const { t } = useTranslation('snippets')
  const { data: hosts = [] } = useHosts()
  const { data: tags = [] } = useTags()
  const form = useForm({
    values: { targets: null as FleetTargets | null, output: 'terminals' as 'terminals' | 'results', isKept: false },
    submit: run,
  })
  const { output, isKept } = form.values
  const saved = useMemo(
    () => (hostIds ? tickedTargets(hostIds) : ownTargets(snippet.vaultId, savedTargets(snippet), hosts, tags)),
    [hostIds, snippet, hosts, tags],
  )
  const targets = form.values.targets ?? saved
  const canKeep = !useViewOnly(snippet.vaultId)
  const picked = useMemo(() => fleetHosts(targets, hosts, tags), [targets, hosts, tags])
  const count = picked.length
  // Some saved hosts may have been deleted since.
  const chosen = targets.mode === 'tags' ? targets : tickedTargets(picked.map(({ id }) => id))
  const own = ownTargets(snippet.vaultId, chosen, hosts, tags)
  const hasOwn = own.mode === 'tags' ? own.rule.tagIds.length > 0 : own.hostIds.size > 0
  const isOverTerminals = output === 'terminals' && count > TERMINALS_MAX

  async function run() {
    if (isKept && hasOwn) await keepTargets(snippet, own)
    if (output === 'terminals') {
      await runInNewTerminals(snippet, values, picked)
      return onClose()
    }
    // The script and the hosts as shown here, whatever is saved meanwhile. Only more than a request can name are found
    // by their tags again.
    const target = fleetRequest(count > FLEET_HOSTS_MAX ? chosen : tickedTargets(picked.map(({ id }) => id)))
    const request = { snippetId: snippet.id, script: snippet.script, values, ...target }
    onRun(await askForRun(() => invoke('fleet.run.start', request)))
  }

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t('runOnHosts.title', { name: snippet.name })}
      submitLabel={t('runOnHosts.run', { count })}
      submitDisabled={count === 0 || isOverTerminals || hasTooMany(targets)}
      {...form.dialog}
      error={isOverTerminals ? t('runOnHosts.tooManyTerminals', { max: TERMINALS_MAX }) : form.error}
    >
      <CodeBlock>{filledSnippet(snippet.script, values)}</CodeBlock>
      <FleetTargetPicker
        value={targets}
        onChange={(next) => form.change({ targets: next })}
        hosts={hosts}
        tags={tags}
        help="snippetRun.hosts"
      />
      <Field label={t('runOnHosts.output')} htmlFor="run-output" help="snippetRun.output">
        <SegmentedControl
          aria-label={t('runOnHosts.output')}
          value={output}
          options={[
            { value: 'terminals', label: t('runOnHosts.openTerminals') },
            { value: 'results', label: t('runOnHosts.collectResults') },
          ]}
          onChange={(next) => form.change({ output: next })}
        />
      </Field>
      {canKeep && (
        <Checkbox
          label={t('runOnHosts.saveTargets')}
          help="snippetRun.saveTargets"
          checked={isKept && hasOwn}
          disabled={!hasOwn}
          onCheckedChange={(next) => form.change({ isKept: next })}
        />
      )}
    </FormDialog>
  )
}

const savedTargets = ({ targetHostIds, targetTagRule: rule }: Snippet): FleetTargets =>
  rule ? { mode: 'tags', rule } : tickedTargets(targetHostIds)

/** Without those in another vault than the snippet: a shared one must neither choose nor name the person's own hosts. */
function ownTargets(
  vaultId: string,
  targets: FleetTargets,
  hosts: readonly Host[],
  tags: readonly Tag[],
): FleetTargets {
  const own = (ids: Iterable<string>, rows: readonly (Host | Tag)[]) => {
    const rowsById = byId(rows)
    return [...ids].filter((id) => !isForeign(vaultId, rowsById, id))
  }
  return targets.mode === 'tags'
    ? { mode: 'tags', rule: { ...targets.rule, tagIds: own(targets.rule.tagIds, tags) } }
    : tickedTargets(own(targets.hostIds, hosts))
}

/** An error does not stop the run. */
async function keepTargets(snippet: Snippet, targets: FleetTargets): Promise<void> {
  try {
    const { targetTagRule: _, ...others } = snippet
    const chosen =
      targets.mode === 'tags'
        ? { targetHostIds: [], targetTagRule: targets.rule }
        : { targetHostIds: [...targets.hostIds] }
    await updateEntity(snippet, { ...others, ...chosen })
  } catch (error) {
    toast({ title: messageOf(error), variant: 'error' })
  }
}

/** The limit of one request. */
const TERMINALS_MAX = 64

interface Started {
  sessionId: string
  host: Host
}

/** Opens a terminal for each host. The main process types the snippet once the shell is ready. */
async function runInNewTerminals(
  { id: snippetId, name, script }: Snippet,
  values: SnippetValues,
  hosts: readonly Host[],
): Promise<void> {
  const { results } = await invoke('snippets.runOnHosts', {
    snippetId,
    script,
    values,
    hostIds: hosts.map(({ id }) => id),
  })
  const started = results.flatMap(({ sessionId, hostId }): Started[] => {
    const host = hosts.find(({ id }) => id === hostId)
    return sessionId && host ? [{ sessionId, host }] : []
  })
  for (let at = 0; at < started.length; at += MAX_PANES) openTab(name, started.slice(at, at + MAX_PANES))

  // Whether it ran is shown in each terminal.
  const t = i18n.getFixedT(null, 'snippets')
  const failed = results.filter(({ error }) => error)
  if (failed.length > 0)
    toast({
      title: t('runOnHosts.someFailed', { count: failed.length }),
      description: messageOf(failed[0]!.error),
      variant: 'error',
    })
}

/** Connects panes and sessions in one step: a pane without a session would open one of its own. */
function openTab(name: string, started: readonly Started[]): void {
  const tabId = tabOps.openWorkspace(
    started.map(({ host: { id: hostId, label: title } }) => ({ target: { hostId }, protocol: 'ssh', title })),
  )
  tabOps.terminalPanesOf(tabId).forEach(({ paneId }, at) => {
    const { sessionId } = started[at]!
    tabs.attachSession(paneId, sessionId)
    bindSession(paneId, sessionId)
    noteTerminalRun(paneId, { name, sessionId })
    void showSession(paneId, sessionId)
  })
}

async function showSession(paneId: string, sessionId: string): Promise<void> {
  const runtime = await ensureRuntime(paneId)
  if (runtime) await loadHostOverrides(runtime)
  runtime?.ctl.fit()
  sendSize(paneId)
  ignoreFailure(invoke('session.shown', { sessionId }))
}
