import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import type { EntityView } from '#contract/ipc/views/entities'
import { uiLocale } from '../../i18n/i18n.ts'
import { byId, isViewOnly, useHosts, useVaults } from '../../state/entities.ts'
import { useEntities } from '../../state/queries.ts'
import { errorOf, isRunning, useForwardStatus } from '../../workspace/forwards.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { problemText, shownState, stateLabel, stateTone } from './present.ts'

export type Rule = EntityView<'port_forward_rule'>
export type Host = EntityView<'host'>

export interface RuleRow {
  rule: Rule
  host: Host | undefined
  viewOnly: boolean
  /** In lower case. */
  searchText: string
}

/** Every rule in the order of the list; `rows` is absent until rules and hosts have both come. */
export function useRuleRows() {
  const rules = useEntities('port_forward_rule')
  const hosts = useHosts()
  const { data: vaults } = useVaults()

  const rows = useMemo(() => {
    if (!rules.data || !hosts.data) return undefined
    const hostById = byId(hosts.data)
    const { compare } = new Intl.Collator(uiLocale())
    return rules.data
      .toSorted((a, b) => compare(a.label || a.kind, b.label || b.kind) || compare(a.id, b.id))
      .map((rule): RuleRow => {
        const host = hostById.get(rule.hostId)
        const words = [rule.label, host?.label, rule.kind, rule.bindPort, rule.destHost, rule.destPort]
        return { rule, host, viewOnly: isViewOnly(vaults, rule.vaultId), searchText: words.join('\n').toLowerCase() }
      })
  }, [rules.data, hosts.data, vaults])
  const writableHosts = useMemo(
    () => hosts.data?.filter(({ vaultId }) => !isViewOnly(vaults, vaultId)) ?? [],
    [hosts.data, vaults],
  )
  const retry = () => void Promise.all([rules.refetch(), hosts.refetch()])
  return { rows, hosts: hosts.data ?? [], writableHosts, error: rules.error ?? hosts.error, retry }
}

export function searchRules(rows: readonly RuleRow[], query: string): RuleRow[] {
  const words = query.toLowerCase().split(/\s+/)
  return rows.filter(({ searchText }) => words.every((word) => searchText.includes(word)))
}

/** Each row follows its own rule, so that a change of one forward draws one row. */
export function useRuleState({ id, hostId }: Rule) {
  const { t } = useTranslation('forwarding')
  const [status, error] = useForwardStatus(useShallow((forwards) => [forwards.all[id], errorOf(forwards, id)] as const))
  const state = shownState(status, useIsHostReconnecting(hostId))
  return {
    status,
    state,
    isRunning: isRunning(status),
    dot: { tone: stateTone(state), label: stateLabel(t, state, status) },
    problem: problemText(t, state, error),
  }
}

function useIsHostReconnecting(hostId: string): boolean {
  const paneIds = useTabsStore(
    useShallow(({ panes }) => Object.keys(panes).filter((paneId) => hostIdOf(panes[paneId]!) === hostId)),
  )
  return useWorkspaceStatus(({ panes }) => paneIds.some((paneId) => panes[paneId]?.state === 'reconnecting'))
}
