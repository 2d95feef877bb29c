/*
 * Collects tabs, panes, statuses, forwards, shares, rules, hosts and groups from their stores and
 * hands them to buildSessionRows, which makes one list of them. The hooks subscribe on each
 * render, but the rows are built again only when one of these inputs has a new identity.
 */
import { useMemo } from 'react'
import { hostTabColor } from '#core-model/hosts/tab-color'
import { useById, useGroups, useHosts } from '../../state/entities.ts'
import { useEntities } from '../../state/queries.ts'
import { useForwardStatus } from '../../workspace/forwards.ts'
import { useShares } from '../../workspace/share/shares.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { useTabsStore } from '../../workspace/tabs-store.ts'
import { type SessionRow, buildSessionRows } from './rows.ts'

export const useHostsById = () => useById(useHosts().data)

/** Everything that is open in this window, and the running forwards. */
export function useSessionRows(): SessionRow[] {
  const tabs = useTabsStore((workspace) => workspace.tabs)
  const panes = useTabsStore((workspace) => workspace.panes)
  const statuses = useWorkspaceStatus((status) => status.panes)
  const forwards = useForwardStatus(({ all }) => all)
  const shares = useShares((state) => state.shares)
  const { data: rules } = useEntities('port_forward_rule')
  const hosts = useHostsById()
  const groups = useById(useGroups().data)
  return useMemo(() => {
    const hostLabel = (id: string) => hosts.get(id)?.label
    // Null for an unknown host, so the asserted lookup runs only after the has check.
    const hostColor = (id: string) => (hosts.has(id) ? hostTabColor(hosts.get(id)!, groups) : null)
    // A share without a session id yet adds nothing to the set, since flatMap drops the empty
    // array.
    const sharedSessionIds = new Set(Object.values(shares).flatMap(({ sessionId }) => sessionId ?? []))
    // Rules that have not loaded count as none, so running forwards appear once their rules are
    // there.
    const things = { tabs, panes, statuses, sharedSessionIds, rules: rules ?? [], forwards }
    return buildSessionRows({ ...things, hostLabel, hostColor })
  }, [tabs, panes, statuses, shares, rules, forwards, hosts, groups])
}
