import { createStore, useStore } from 'zustand'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { detailText } from '../../../format/error-detail.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { currentSettings } from '../../../state/settings.ts'
import { joinPath, parentPath } from '../../../workspace/files/paths.ts'
import {
  type PaneTarget,
  cancelConnect,
  forgetPaneTarget,
  getRememberedPath,
  isRemote,
  openPaneTarget,
  releasePaneTarget,
  setRememberedPath,
} from '../../../workspace/files/targets.ts'
import type { FsTarget } from '../../../workspace/files/transfers.ts'
import { downloadFolder } from './download-folder.ts'
import { type SftpPaneAction, type SftpPaneState, initialState, reducer, shownPath } from './pane-state.ts'
import { expandHome, pathProblem } from './typed-path.ts'

type Side = 'left' | 'right'

const SUDO_REASONS = [
  'password-required',
  'wrong-password',
  'not-allowed',
  'missing',
  'needs-tty',
  'no-sftp-server',
  'failed',
  'not-posix',
  'cancelled',
  'no-answer',
] as const

/** One side of a file browser: opens its target and lists folders. Only the newest request counts. */
export class PaneModel {
  readonly owner: string
  readonly side: Side
  readonly store = createStore<SftpPaneState>(() => initialState(currentSettings()['sftp.showHidden']))
  /** The number of the newest request, whether it opens a target or lists a folder. */
  #latest = 0
  /** The requested folder, until it is shown. */
  #wanted: string | undefined

  /** `owner` is the id of the SFTP pane, which owns the channels of both sides. */
  constructor(owner: string, side: Side) {
    this.owner = owner
    this.side = side
  }

  get state(): SftpPaneState {
    return this.store.getState()
  }

  /** The folder to start with when the same machine is reconnected. */
  get lastPath(): string | undefined {
    return shownPath(this.state) || this.#wanted
  }

  dispatch(action: SftpPaneAction): void {
    this.store.setState((state) => reducer(state, action), true)
  }

  /** The previous target's channel stays open for its transfers and edits until the tab closes. */
  show(target: PaneTarget, initialPath?: string): void {
    if (this.state.fsTarget) void this.#open(target, initialPath)
    else this.replace(target, initialPath)
  }

  /** Like `show`, but closes the previous target's channel. */
  replace(target: PaneTarget, initialPath?: string): void {
    releasePaneTarget(this.owner, this.state.target)
    void this.#open(target, initialPath)
  }

  reconnect(): void {
    const { target, fsTarget } = this.state
    forgetPaneTarget(target, fsTarget)
    void this.#open(target, this.lastPath)
  }

  goTo(path: string): Promise<void> {
    this.#wanted = path
    return this.#list(path)
  }

  /** If another folder has been requested, refreshes that and not the one that it replaces. */
  async refresh(): Promise<void> {
    const { status, home } = this.state
    if (status !== 'connecting') await this.#list(this.#wanted ?? (shownPath(this.state) || home))
  }

  /** From the folder that is being opened, if there is one. */
  goUp(): void {
    const path = shownPath(this.state)
    if (path) void this.goTo(parentPath(this.#wanted ?? path))
  }

  submitPathDraft(): void {
    const { pathDraft, home } = this.state
    const path = shownPath(this.state)
    const problem = pathProblem(pathDraft ?? path)
    if (problem) this.dispatch({ type: 'pathProblem', problem })
    else void this.goTo(expandHome(pathDraft ?? path, home))
  }

  toggleHidden(): void {
    this.dispatch({ type: 'toggleHidden' })
    if (this.state.status === 'loading' || this.state.folder) void this.refresh()
  }

  /** Shows the pane as busy until the work has ended. */
  showWork<Result>(work: Promise<Result>): Promise<Result> {
    this.dispatch({ type: 'working', change: 1 })
    return work.finally(() => this.dispatch({ type: 'working', change: -1 }))
  }

  dispose(): void {
    this.replace({ kind: 'none' })
  }

  async #open(target: PaneTarget, initialPath?: string): Promise<void> {
    const number = ++this.#latest
    this.#wanted = initialPath || undefined
    this.dispatch({ type: 'connecting', target })
    if (target.kind === 'none') return
    try {
      const opened = await openPaneTarget(target, this.owner)
      const folder = await firstFolder(target)
      if (number !== this.#latest) return
      this.dispatch({ type: 'connected', ...opened })
      await this.#list(this.#wanted ?? (folder || opened.home))
    } catch (error) {
      if (number !== this.#latest) return
      // The host was reached, so the output of sudo tells more than the connect screen.
      if (detailText(error, 'sudo')) cancelConnect(target)
      this.dispatch({ type: 'error', message: openingFailure(error) })
    }
  }

  async #list(path: string): Promise<void> {
    const { target, fsTarget, showHidden, status } = this.state
    if (!fsTarget) return
    const number = ++this.#latest
    const keepsDraft = this.#wanted === undefined
    this.dispatch({ type: 'loading', path })
    const outcome = await listFolder(fsTarget, path, showHidden).then(
      (listing) => ({ type: 'loaded', target: fsTarget, ...listing }) as const,
      (error: unknown) => {
        // The core knows nothing more of a channel that has closed.
        const isGone = isVelmarchError(error, 'NOT_FOUND') && isRemote(target)
        const message = isGone ? i18n.t('sftp:connections.restoredTitle', { host: target.label }) : messageOf(error)
        const denied = isForAdministrator(target, error) ? path : null
        return { type: 'error', message, isChannelLost: isChannelLost(error), denied } as const
      },
    )
    if (number !== this.#latest) return
    this.#wanted = undefined
    this.dispatch({ ...outcome, keepsDraft })
    // Not the initial folder, which nobody has chosen, and none that only an administrator may open.
    const isRemembered = target.kind === 'host' && !target.asRoot && status !== 'connecting'
    if (outcome.type === 'loaded' && isRemembered) setRememberedPath(target.hostId, outcome.path)
  }
}

export const usePane = <Value>(pane: PaneModel, select: (state: SftpPaneState) => Value): Value =>
  useStore(pane.store, select)

/** A missing file has a code of its own, so "NOT_FOUND" means the channel. */
const isChannelLost = (error: unknown): boolean =>
  ['CONNECTION_LOST', 'NOT_CONNECTED', 'NOT_FOUND', 'CORE_CRASHED'].some((code) => isVelmarchError(error, code))

/** Whether the administrator may do what the account was refused. */
export const isForAdministrator = (target: PaneTarget, error: unknown): boolean =>
  isVelmarchError(error, 'SFTP_PERMISSION_DENIED') && isRemote(target) && !target.asRoot

async function listFolder(target: FsTarget, wanted: string, showHidden: boolean) {
  const { path, entries } = await invoke('fs.list', { target, path: wanted, showHidden })
  return { path, entries: entries.map((entry) => ({ path: joinPath(path, entry.name), ...entry })) }
}

async function firstFolder(target: PaneTarget): Promise<string | null | undefined> {
  if (target.kind === 'local') return downloadFolder()
  if (target.kind !== 'host') return undefined
  const { hostId } = target
  // If the host cannot be loaded, it has no start folder.
  const startFolder = () =>
    invoke('hosts.resolve', { hostId }).then(
      ({ sftpStartPath }) => sftpStartPath.value,
      () => null,
    )
  return getRememberedPath(hostId) || startFolder()
}

function openingFailure(error: unknown): string {
  if (isVelmarchError(error, 'CANCELLED')) return i18n.t('connect:reason.CANCELLED')
  const reason = SUDO_REASONS.find((known) => known === detailText(error, 'sudo'))
  return reason ? i18n.t(`sftp:admin.error.${reason}`) : messageOf(error)
}
