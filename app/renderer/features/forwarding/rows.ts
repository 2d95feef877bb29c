/*
 * Joins rules, hosts, vaults and live forward status into what the rule list shows. useRuleRows
 * makes sorted, searchable rows from the stored records alone. useRuleState then takes one row's
 * rule and derives its dot, label and problem from the forward's status and from whether a
 * terminal is reconnecting to the same host. Because status stays out of the rows, a forward that
 * changes does not cause them to be sorted again.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import type { EntityView } from '#contract/ipc/views/entities'
import { findIn } from '#core-model/records/vault-records'
import { compareNames } from '../../format/collate.ts'
import { stateLabel, stateTone } from '../../format/forwards.ts'
import type { Searchable } from '../../kit/screens/record-list.ts'
import { byId, isViewOnly, useHosts, useVaults } from '../../state/entities.ts'
import { useHostNames } from '../../state/host-names.ts'
import { useEntities } from '../../state/queries.ts'
import { errorOf, isRunning, useForwardStatus } from '../../workspace/forwards.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { problemText, shownState, stoppedLabel } from './present.ts'

export type Rule = EntityView<'port_forward_rule'>
export type Host = EntityView<'host'>

export interface RuleRow {
  id: string
  rule: Rule
  host: Host | undefined
  /** Undefined without a host. */
  hostName: string | undefined
  viewOnly: boolean
}

/** All rules in display order. Empty until both rules and hosts are loaded. */
export function useRuleRows() {
  const rules = useEntities('port_forward_rule')
  const hosts = useHosts()
  const { data: vaults } = useVaults()
  const nameOf = useHostNames()

  const rows = useMemo(() => {
    if (!rules.data || !hosts.data) return []
    const hostById = byId(hosts.data)
    // toSorted copies, which leaves the query's cached array untouched. A rule without a label
    // sorts by its kind, and the id settles ties so that rules of the same name keep a fixed
    // order.
    return rules.data
      .toSorted((a, b) => compareNames(a.label || a.kind, b.label || b.kind) || compareNames(a.id, b.id))
      .map((rule): Searchable<RuleRow> => {
        const host = findIn(rule.vaultId, hostById, rule.hostId)
        const hostName = host && nameOf(host)
        // The line breaks in the search text keep neighbouring fields apart, so that ports 22 and
        // 10 do not read as 2210. Missing fields become empty lines.
        return {
          row: { id: rule.id, rule, host, hostName, viewOnly: isViewOnly(vaults, rule.vaultId) },
          text: [rule.label, hostName, rule.kind, rule.bindPort, rule.destHost, rule.destPort].join('\n'),
        }
      })
  }, [rules.data, hosts.data, vaults, nameOf])
  const writableHosts = useMemo(
    () => hosts.data?.filter(({ vaultId }) => !isViewOnly(vaults, vaultId)) ?? [],
    [hosts.data, vaults],
  )
  // The source is the hosts query until that has succeeded, and the rules query from then on, so a
  // failure to load hosts is not hidden behind loaded rules.
  return { rows, hosts: hosts.data ?? [], writableHosts, source: hosts.isSuccess ? rules : hosts }
}

/** Each row subscribes to its own rule, so that a change of one forward renders one row. */
export function useRuleState({ rule, hostName }: Pick<RuleRow, 'rule' | 'hostName'>) {
  const { t } = useTranslation('forwarding')
  // The selector builds a new array each time. useShallow compares its two items, without which
  // every change in the store would look like a change of this rule.
  const [status, error] = useForwardStatus(
    useShallow((forwards) => [forwards.all[rule.id], errorOf(forwards, rule.id)] as const),
  )
  const state = shownState(status, useIsHostReconnecting(rule.hostId))
  const label = state === 'stopped' ? stoppedLabel(t, rule, hostName) : stateLabel(t, state, status)
  return {
    status,
    state,
    isRunning: isRunning(status),
    dot: { tone: stateTone(state), label },
    problem: problemText(t, state, error, status),
  }
}

function useIsHostReconnecting(hostId: string): boolean {
  // Finds the panes of the host first and then looks at their status in the other store. The
  // result is a boolean, so status updates that do not flip it cause no render.
  const paneIds = useTabsStore(
    useShallow(({ panes }) => Object.keys(panes).filter((paneId) => hostIdOf(panes[paneId]!) === hostId)),
  )
  return useWorkspaceStatus(({ panes }) => paneIds.some((paneId) => panes[paneId]?.state === 'reconnecting'))
}
