/*
 * Turns a snapshot of the workspace into the flat list of session rows, without hooks or side
 * effects. buildSessionRows walks the tabs and then the rules, lets paneRow and forwardRow make
 * one row each, and numbers the rows that would otherwise look alike at the end, when all of them
 * are known.
 */
import type { FwdStatus } from '#contract/ipc/views/forwards'
import type { TabColorName } from '#core-model/appearance/appearance'
import type { SessionProtocol } from '#core-model/connect/session-request'
import { bracketAddress } from '#core-model/hosts/host-address'
import { effectiveTabColor } from '#core-model/hosts/tab-color'
import type { RuleFields } from '../../validation/forward-rule.ts'
import { leafIds } from '../../workspace/layout.ts'
import { type Panes, type SftpPane, type TerminalPane, hostIdOf } from '../../workspace/panes.ts'
import type { SessionRef } from '../../workspace/session-actions.ts'
import { type PaneStatus, STATE_WORDS } from '../../workspace/status.ts'
import type { Tab } from '../../workspace/tabs-store.ts'

export type RowState = 'connecting' | 'connected' | 'reconnecting' | 'failed' | 'closed'

/** A terminal, a file pane or a running port forward. */
export interface SessionRow extends SessionRef {
  /**
   * The prefix keeps pane ids and rule ids apart, as both kinds of row are in one list.
   */
  key: string
  protocol: SessionProtocol | 'sftp' | 'forward'
  state: RowState
  ruleId?: string
  color: TabColorName | null
  /** The number of panes in its tab. */
  tabPanes: number
  /** A terminal's working folder, or the destination of a forward. */
  detail?: string
  error?: string
  connectedAt?: number
  isShared?: boolean
  /** Numbers the rows that have the same kind and title. */
  ordinal?: number
}

type Rule = RuleFields & { id: string }

export interface SessionRowsInput {
  tabs: readonly Tab[]
  panes: Panes
  statuses: Record<string, PaneStatus>
  sharedSessionIds: ReadonlySet<string>
  rules: readonly Rule[]
  forwards: Record<string, FwdStatus>
  hostLabel: (hostId: string) => string | undefined
  hostColor: (hostId: string) => TabColorName | null
}

/**
 * States without an entry become connecting in forwardRow. A stopped forward never gets that far.
 */
const FORWARD_STATES: Partial<Record<FwdStatus['state'], RowState>> = {
  active: 'connected',
  reconnecting: 'reconnecting',
  error: 'failed',
}

/** Panes in the order of the tabs, then forwards in the order of their rules. */
export function buildSessionRows(input: SessionRowsInput): SessionRow[] {
  const paneRows = input.tabs.flatMap((tab) =>
    leafIds(tab.layout).flatMap((paneId) => {
      // A layout may name a pane that is not in the record; it gets no row, and neither does a
      // file pane that still shows its picker.
      const pane = input.panes[paneId]
      return pane?.kind === 'terminal' || (pane?.kind === 'sftp' && !pane.picker) ? paneRow(pane, tab, input) : []
    }),
  )
  const rows = [...paneRows, ...input.rules.flatMap((rule) => forwardRow(rule, input) ?? [])]
  // Two terminals called web get the ordinals 1 and 2, while one terminal and one file pane called
  // web get none, because the kind is part of the name.
  const namesakes = Map.groupBy(rows, nameOf)
  return rows.map((row) => {
    // The groups hold the very same row objects, which is what lets indexOf find the position.
    // Copying rows before this step would make each ordinal 0.
    const group = namesakes.get(nameOf(row))!
    return group.length > 1 ? { ...row, ordinal: group.indexOf(row) + 1 } : row
  })
}

function paneRow(pane: TerminalPane | SftpPane, tab: Tab, input: SessionRowsInput): SessionRow {
  const { statuses, sharedSessionIds, hostColor } = input
  const { kind, paneId, sessionId, title } = pane
  const hostId = hostIdOf(pane)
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
  // File panes have no entry in the statuses that is read here; a restored one counts as closed
  // until that mark is gone.
  if (pane.kind === 'sftp') return { ...row, protocol: 'sftp', state: pane.restored ? 'closed' : 'connected' }
  const status = statuses[paneId]
  // A terminal without a status yet is treated as idle.
  const state = STATE_WORDS[status?.state ?? 'idle']
  // The error and the time of connecting are passed on only in the state they belong to, so a
  // leftover value in the status does not show up in another state.
  return {
    ...row,
    protocol: pane.spec.protocol,
    state,
    detail: status?.cwd,
    error: state === 'failed' ? status?.error?.message : undefined,
    isShared: sharedSessionIds.has(sessionId ?? ''),
    connectedAt: state === 'connected' ? status?.connectedAt : undefined,
  }
}

function forwardRow(rule: Rule, { forwards, hostLabel }: SessionRowsInput): SessionRow | undefined {
  const status = forwards[rule.id]
  // A rule gets a row only while its forward does something; no status means the same as stopped.
  if (!status || status.state === 'stopped') return undefined
  const { id: ruleId, hostId, bindAddress, bindPort, destHost = '', destPort = '' } = rule
  const bind = `${bracketAddress(bindAddress)}:${bindPort}`
  const route = rule.kind === 'dynamic' ? bind : `${bind} → ${bracketAddress(destHost)}:${destPort}`
  // An empty label falls back to the route as the title. The detail has the route in both cases,
  // followed by the host's label if the host is known.
  return {
    key: `fwd:${ruleId}`,
    kind: 'forward',
    protocol: 'forward',
    ruleId,
    hostId,
    sessionId: null,
    title: rule.label || route,
    state: FORWARD_STATES[status.state] ?? 'connecting',
    color: null,
    tabPanes: 1,
    detail: [route, hostLabel(hostId)].filter(Boolean).join(' · '),
    error: status.error?.message,
  }
}

/**
 * No kind contains a space, so two different pairs of kind and title cannot give the same string.
 */
const nameOf = ({ kind, title }: SessionRow): string => `${kind} ${title}`
