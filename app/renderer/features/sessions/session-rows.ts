/*
 * Subscribes to the stores behind the sessions list and builds its rows from them. Data goes from
 * useSessionRows into buildSessionRows, which calls paneRow for the panes of each tab and
 * forwardRow for each rule, and then numbers rows with the same kind and title. Texts are
 * translated while the rows are built, so the translation function is an input like the tabs and
 * the statuses. The rows are derived anew from the stores and are not changed in place.
 */
import type { TFunction } from 'i18next'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { FwdStatus } from '#contract/ipc/views/forwards'
import type { TabColorName } from '#core-model/appearance/appearance'
import { faultText } from '#core-model/connect/connect-fault'
import type { SessionProtocol } from '#core-model/connect/session-request'
import { effectiveTabColor, hostTabColor } from '#core-model/hosts/tab-color'
import { isForeign } from '#core-model/records/vault-records'
import { errorText, translateConnect } from '../../format/connect.ts'
import { ruleMapping, stateLabel } from '../../format/forwards.ts'
import { byId, useGroups, useHosts } from '../../state/entities.ts'
import { hostName } from '../../state/host-names.ts'
import { useEntities } from '../../state/queries.ts'
import type { RuleFields } from '../../validation/forward-rule.ts'
import { type FileConnection, useFileConnections } from '../../workspace/files/connections.ts'
import { useForwardStatus } from '../../workspace/forwards.ts'
import { leafIds } from '../../workspace/layout.ts'
import { type Panes, type SftpPane, type TerminalPane, hostIdOf } from '../../workspace/panes.ts'
import type { SessionRef } from '../../workspace/session-actions.ts'
import { useShares } from '../../workspace/share/shares.ts'
import { type PaneStatus, STATE_WORDS, statusDot, useWorkspaceStatus } from '../../workspace/status.ts'
import { type Tab, useTabsStore } from '../../workspace/tabs-store.ts'

/**
 * The map is a dependency of the memo below, which builds the rows again whenever its identity
 * changes.
 */
export const useHostsById = () => byId(useHosts().data)

/** Everything that is open in this window, and the running forwards. */
export function useSessionRows(): SessionRow[] {
  const { t } = useTranslation('forwarding')
  const tabs = useTabsStore((workspace) => workspace.tabs)
  const panes = useTabsStore((workspace) => workspace.panes)
  const statuses = useWorkspaceStatus((status) => status.panes)
  const fileConnections = useFileConnections()
  const forwards = useForwardStatus(({ all }) => all)
  const shares = useShares((state) => state.shares)
  const { data: rules } = useEntities('port_forward_rule')
  const hosts = useHostsById()
  const groups = byId(useGroups().data)
  // A change of language gives a new t, and this dependency is what translates titles, state
  // labels and failures again. Without it the rows would keep the old language until some store
  // changed.
  return useMemo(() => {
    // An unknown host gives undefined here, and ruleMapping has to find words for that case.
    const hostLabel = (id: string) => (hosts.has(id) ? hostName(hosts.get(id)!) : undefined)
    const hostColor = (id: string) => (hosts.has(id) ? hostTabColor(hosts.get(id)!, groups) : null)
    // Shares that have no session id yet add nothing to the set.
    const sharedSessionIds = new Set(Object.values(shares).flatMap(({ sessionId }) => sessionId ?? []))
    // Rules that isForeign picks out by their vault and host get no row, even if a status for them
    // exists. Until the rules have loaded there are no forward rows at all.
    const ownRules = rules?.filter(({ vaultId, hostId }) => !isForeign(vaultId, hosts, hostId)) ?? []
    return buildSessionRows({
      tabs,
      panes,
      statuses,
      fileConnections,
      sharedSessionIds,
      rules: ownRules,
      forwards,
      t,
      hostLabel,
      hostColor,
    })
  }, [tabs, panes, statuses, fileConnections, shares, rules, forwards, hosts, groups, t])
}

export type RowState = 'connecting' | 'connected' | 'reconnecting' | 'failed' | 'closed'

/** A terminal, a file pane or a running port forward. */
export interface SessionRow extends SessionRef {
  /**
   * Prefixed with "pane:" or "fwd:", so that a pane and a rule can never share a key.
   */
  key: string
  protocol: SessionProtocol | 'sftp' | 'forward'
  state: RowState
  /** What a forward's state is called on its own screen. */
  stateLabel?: string
  /** It cannot go on without the person, whatever its state. */
  isWaiting?: boolean
  ruleId?: string
  color: TabColorName | null
  /** The number of panes in its tab. */
  tabPanes: number
  /** A terminal's working folder, or the destination of a forward. */
  detail?: string
  /**
   * For a terminal it is set only in the failed state; for a forward it is set whenever the status
   * carries an error.
   */
  error?: string
  connectedAt?: number
  isShared?: boolean
  /** Numbers the rows that have the same kind and title. */
  ordinal?: number
}

type Rule = RuleFields & { id: string }

interface SessionRowsInput {
  t: TFunction<'forwarding'>
  tabs: readonly Tab[]
  panes: Panes
  statuses: Record<string, PaneStatus>
  fileConnections: Record<string, FileConnection>
  sharedSessionIds: ReadonlySet<string>
  rules: readonly Rule[]
  forwards: Record<string, FwdStatus>
  hostLabel: (hostId: string) => string | undefined
  hostColor: (hostId: string) => TabColorName | null
}

/**
 * Only these states have a word of their own. The others, such as needs-input, become connecting,
 * and stateLabel and isWaiting tell them apart.
 */
const FORWARD_STATES: Partial<Record<FwdStatus['state'], RowState>> = {
  active: 'connected',
  reconnecting: 'reconnecting',
  error: 'failed',
}

/** Panes in the order of the tabs, then forwards in the order of their rules. */
function buildSessionRows(input: SessionRowsInput): SessionRow[] {
  const paneRows = input.tabs.flatMap((tab) =>
    leafIds(tab.layout).flatMap((paneId) => {
      // The layout may name a pane that the record does not have, hence the optional access. A
      // file pane that still shows its picker is not a session yet and is left out.
      const pane = input.panes[paneId]
      return pane?.kind === 'terminal' || (pane?.kind === 'sftp' && !pane.picker) ? paneRow(pane, tab, input) : []
    }),
  )
  // Numbering has to wait until both kinds of row are in one array, since the position in it
  // decides who is number 1.
  const rows = [...paneRows, ...input.rules.flatMap((rule) => forwardRow(rule, input) ?? [])]
  const namesakes = Map.groupBy(rows, nameOf)
  return rows.map((row) => {
    // The lookup cannot fail, because the groups were made from these same rows with the same
    // function. They hold the same objects too, so indexOf works by identity: the second of two
    // namesakes is at index 1 and gets ordinal 2.
    const group = namesakes.get(nameOf(row))!
    return group.length > 1 ? { ...row, ordinal: group.indexOf(row) + 1 } : row
  })
}

function paneRow(pane: TerminalPane | SftpPane, tab: Tab, input: SessionRowsInput): SessionRow {
  const { statuses, fileConnections, sharedSessionIds, hostColor } = input
  const { kind, paneId, sessionId, title } = pane
  const hostId = hostIdOf(pane)
  // A pane without a host has no host colour to offer, so the tab's own colour is the only one
  // passed on.
  const color = effectiveTabColor(tab.color, hostId ? hostColor(hostId) : null)
  const row = {
    key: `pane:${paneId}`,
    kind,
    paneId,
    sessionId,
    title,
    hostId,
    color,
    tabPanes: leafIds(tab.layout).length,
  }
  // The restored mark wins over any known connection. Without the mark, a pane that has no entry
  // among the file connections yet counts as connecting.
  if (pane.kind === 'sftp')
    return { ...row, protocol: 'sftp', state: pane.restored ? 'closed' : (fileConnections[paneId] ?? 'connecting') }
  const status = statuses[paneId]
  const dot = statusDot(status)
  // The sign decides first: a terminal that closed with an error has the error sign and is listed
  // as failed, not as closed. This keeps the word in the row in step with the sign on the tab. A
  // terminal without a status falls back to idle.
  const state = dot === 'error' ? 'failed' : STATE_WORDS[status?.state ?? 'idle']
  // The time of connecting is passed on only while connected, so a lost session does not show an
  // old one.
  return {
    ...row,
    protocol: pane.spec.protocol,
    state,
    isWaiting: dot === 'awaiting',
    detail: status?.cwd,
    error: status && state === 'failed' ? failureOf(status) : undefined,
    isShared: sharedSessionIds.has(sessionId ?? ''),
    connectedAt: state === 'connected' ? status?.connectedAt : undefined,
  }
}

/** In the language of the window now, which may have changed since the failure. */
const failureOf = ({ error }: PaneStatus): string | undefined =>
  error?.fault ? faultText(error.fault, translateConnect) : error?.message

function forwardRow(rule: Rule, { t, forwards, hostLabel }: SessionRowsInput): SessionRow | undefined {
  const status = forwards[rule.id]
  // No status means the same as stopped: the rule exists but nothing runs, so there is no row.
  if (!status || status.state === 'stopped') return undefined
  const { id: ruleId, hostId, label } = rule
  // Worked out even for a rule with a label, since it is then needed as the detail.
  const mapping = ruleMapping(t, rule, hostLabel(hostId))
  // The mapping is shown once: as the title if the label is empty, otherwise as the detail under
  // the label. A forward in needs-approval has the state connecting, is marked as waiting, and
  // keeps its exact name in stateLabel.
  return {
    key: `fwd:${ruleId}`,
    kind: 'forward',
    protocol: 'forward',
    ruleId,
    hostId,
    sessionId: null,
    title: label || mapping,
    state: FORWARD_STATES[status.state] ?? 'connecting',
    stateLabel: stateLabel(t, status.state, status),
    isWaiting: status.state === 'needs-input' || status.state === 'needs-approval',
    color: null,
    tabPanes: 1,
    detail: label ? mapping : undefined,
    error: status.error && errorText(status.error),
  }
}

/**
 * The kind comes first and has no space in it, so different pairs of kind and title give different
 * strings.
 */
const nameOf = ({ kind, title }: SessionRow): string => `${kind} ${title}`
