import { newId } from '#core-model/ids'
import type { SessionOpenRequest } from '#core-model/connect/session-request'
import { i18n } from '../i18n/i18n.ts'

/** The parameters for opening a terminal's session. */
export type TerminalSpec = Pick<SessionOpenRequest, 'target' | 'protocol' | 'tmuxSession'> & { title?: string }

interface PaneBase {
  /** Stays the same for the pane's whole life, even if it moves to another tab. */
  paneId: string
  title: string
  /** The pane that was in use when this one was opened. Null if it was a screen of the sidebar. */
  openedFrom?: string | null
}

export interface TerminalPane extends PaneBase {
  kind: 'terminal'
  spec: TerminalSpec
  sessionId: string | null
}

export interface SftpPane extends PaneBase {
  kind: 'sftp'
  /** The title without the number that tells several panes apart. */
  baseTitle: string
  hostId: string | null
  /** The terminal session whose connection the file pane uses. */
  sessionId: string | null
  /** How to connect to the machine if it is no saved host: again after that session has ended, or without one. */
  origin?: TerminalSpec
  /** Restored at the start, and not connected yet. */
  restored?: true
  /** Still shows the picker for a host. */
  picker?: true
}

interface LogPane extends PaneBase {
  kind: 'log'
  logId: string
}

export interface SharePane extends PaneBase {
  kind: 'share'
  shareId: string
}

export type Pane = TerminalPane | SftpPane | LogPane | SharePane
export type Panes = Readonly<Record<string, Pane>>

export function terminalPane(spec: TerminalSpec, panes: Panes, paneId = newId()): TerminalPane {
  const title = defaultTitle(spec)
  return {
    kind: 'terminal',
    paneId,
    title: 'hostId' in spec.target ? numbered(panes, title, 'terminal', spec.target.hostId) : title,
    spec,
    sessionId: null,
  }
}

/** A copied terminal opens its own session. */
export function clonePane(pane: Pane, paneId: string, panes: Panes): Pane {
  const isNumbered = pane.kind === 'sftp' || hostIdOf(pane) !== null
  const title = isNumbered ? numbered(panes, baseTitleOf(pane), pane.kind, hostIdOf(pane)) : pane.title
  return pane.kind === 'terminal' ? { ...pane, paneId, title, sessionId: null } : { ...pane, paneId, title }
}

/** "web", or "web (2)" and so on if other panes of this kind show the same host. */
export function numbered(
  panes: Panes,
  base: string,
  kind: Pane['kind'],
  hostId: string | null,
  except?: string,
): string {
  const isOther = (pane: Pane) => pane.kind === kind && hostIdOf(pane) === hostId && pane.paneId !== except
  const taken = new Set(Object.values(panes).flatMap((pane) => (isOther(pane) ? pane.title : [])))
  let title = base
  for (let number = 2; taken.has(title); number++) title = `${base} (${number})`
  return title
}

/** The title of a saved host's terminal. With a tmux session, it includes that. */
export const hostTerminalTitle = (label: string, tmuxSession?: string): string =>
  tmuxSession ? `${label} · ${tmuxSession}` : label

/** The title without its number. It cannot be told from the text: a host may itself be called "web (2)". */
export function baseTitleOf(pane: Pane): string {
  if (pane.kind === 'terminal') return defaultTitle(pane.spec)
  return pane.kind === 'sftp' ? pane.baseTitle : pane.title
}

export function hostIdOf(pane: Pane): string | null {
  if (pane.kind === 'sftp') return pane.hostId
  return pane.kind === 'terminal' && 'hostId' in pane.spec.target ? pane.spec.target.hostId : null
}

/** Whether the pane was restored and waits to be connected to its host. */
export const isWaitingForFiles = (pane: Pane | undefined): pane is SftpPane =>
  pane?.kind === 'sftp' && pane.restored === true && pane.hostId !== null

export const sessionIdOf = (pane: Pane | undefined): string | null =>
  pane && 'sessionId' in pane ? pane.sessionId : null

function defaultTitle({ title, target, protocol }: TerminalSpec): string {
  if (title) return title
  if ('quick' in target) return [target.quick.username, target.quick.address].filter(Boolean).join('@')
  if ('local' in target) return i18n.t('sessions:protocol.local')
  return 'serial' in target ? target.serial.path : protocol.toUpperCase()
}
