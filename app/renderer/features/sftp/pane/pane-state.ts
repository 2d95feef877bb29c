import type { FsEntry } from '#core-model/files/fs-entry'
import {
  type ClickModifiers,
  EMPTY_SELECTION,
  type Selection,
  applyClick,
  selectAll,
  stepCursor,
} from '../../../kit/screens/selection.ts'
import type { OpenedTarget, PaneTarget } from '../../../workspace/files/targets.ts'
import type { FsTarget } from '../../../workspace/files/transfers.ts'
import { type SortDir, type SortKey, pathsOf, sortEntries } from './entries.ts'
import type { PathProblem } from './typed-path.ts'

export interface SftpPaneState {
  target: PaneTarget
  status: 'idle' | 'connecting' | 'loading' | 'ready' | 'error'
  /** Null until the target is open. */
  fsTarget: FsTarget | null
  home: string
  transport: OpenedTarget['transport'] | null
  /** The folder shown; empty before the first listing. */
  path: string
  /** The text typed into the path field; null while that shows the path. */
  pathDraft: string | null
  pathProblem: PathProblem | null
  /** Sorted by name. Comparing names is the slow part of sorting, and from here any other order needs only one pass. */
  entries: readonly FsEntry[]
  /** In display order, with their paths. */
  sortedEntries: readonly FsEntry[]
  order: readonly string[]
  error: string | null
  /** The error means that the channel has closed, so only a new one helps. */
  isChannelLost: boolean
  /** The number of running requests other than listings. */
  working: number
  showHidden: boolean
  sortKey: SortKey
  sortDir: SortDir
  selection: Selection
  cursor: string | null
}

type CursorMode = 'cursor' | 'extend' | 'select'

export type SftpPaneAction =
  | { type: 'connecting'; target: PaneTarget }
  | ({ type: 'connected' } & OpenedTarget)
  | { type: 'relabel'; label: string }
  | { type: 'loading' }
  /** `keepsDraft`: the person did not ask for another folder, so the typed path stays. */
  | { type: 'loaded'; path: string; entries: readonly FsEntry[]; keepsDraft?: boolean }
  | { type: 'error'; message: string; isChannelLost?: boolean; keepsDraft?: boolean }
  | { type: 'working'; change: 1 | -1 }
  | { type: 'setPathDraft'; value: string | null }
  | { type: 'pathProblem'; problem: PathProblem }
  | { type: 'toggleHidden' }
  | { type: 'setSort'; key: SortKey }
  | { type: 'setSortDir'; dir: SortDir }
  | ({ type: 'click'; path: string } & ClickModifiers)
  | { type: 'selectAll' | 'clearSelection' }
  | { type: 'moveCursor'; delta: number; mode: CursorMode }

const NO_DRAFT = { pathDraft: null, pathProblem: null }

export const initialState = (showHidden = false): SftpPaneState => ({
  target: { kind: 'none' },
  status: 'idle',
  fsTarget: null,
  home: '',
  transport: null,
  path: '',
  ...NO_DRAFT,
  entries: [],
  sortedEntries: [],
  order: [],
  error: null,
  isChannelLost: false,
  working: 0,
  showHidden,
  sortKey: 'name',
  sortDir: 'asc',
  selection: EMPTY_SELECTION,
  cursor: null,
})

export function reducer(state: SftpPaneState, action: SftpPaneAction): SftpPaneState {
  const { target, sortKey, sortDir, working, selection, order } = state
  switch (action.type) {
    case 'connecting': {
      const status = action.target.kind === 'none' ? 'idle' : 'connecting'
      return { ...initialState(state.showHidden), target: action.target, status, sortKey, sortDir, working }
    }
    case 'connected':
      return { ...state, fsTarget: action.fsTarget, home: action.home, transport: action.transport }
    case 'relabel':
      return 'label' in target ? { ...state, target: { ...target, label: action.label } } : state
    case 'loading':
      return { ...state, status: 'loading', error: null, isChannelLost: false }
    case 'loaded': {
      const { path } = action
      const entries = sortEntries(action.entries, 'name', 'asc')
      const next = sorted({ ...state, status: 'ready', path, entries })
      if (path !== state.path) return { ...next, ...NO_DRAFT, selection: EMPTY_SELECTION, cursor: null }
      return { ...next, ...(!action.keepsDraft && NO_DRAFT), ...stillListed(next) }
    }
    case 'error': {
      const { message: error, isChannelLost = false, keepsDraft } = action
      return { ...state, ...(!keepsDraft && NO_DRAFT), status: state.path ? 'ready' : 'error', error, isChannelLost }
    }
    case 'working':
      return { ...state, working: working + action.change }
    case 'setPathDraft':
      return { ...state, pathDraft: action.value, pathProblem: null }
    case 'pathProblem':
      return { ...state, pathProblem: action.problem }
    case 'toggleHidden':
      return { ...state, showHidden: !state.showHidden }
    case 'setSort':
      return sorted({
        ...state,
        sortKey: action.key,
        sortDir: action.key === sortKey && sortDir === 'asc' ? 'desc' : 'asc',
      })
    case 'setSortDir':
      return sorted({ ...state, sortDir: action.dir })
    case 'click':
      return { ...state, selection: applyClick(selection, action.path, action, order), cursor: action.path }
    case 'selectAll':
      return { ...state, selection: selectAll(order) }
    case 'clearSelection':
      return { ...state, selection: EMPTY_SELECTION }
    default:
      return moveCursor(state, action.delta, action.mode)
  }
}

/** Whether a folder is shown, even if a newer listing is loading. */
export const isUsable = ({ status, path }: SftpPaneState): boolean =>
  status === 'ready' || (status === 'loading' && path !== '')

export const selectedEntries = ({ sortedEntries, selection }: SftpPaneState): FsEntry[] =>
  sortedEntries.filter(({ path }) => selection.ids.has(path))

/** The entries that a row's menu or drag acts on. */
export const scopeOf = (state: SftpPaneState, entry: FsEntry): FsEntry[] =>
  state.selection.ids.has(entry.path) ? selectedEntries(state) : [entry]

export const cursorEntry = (state: SftpPaneState): FsEntry | undefined =>
  state.sortedEntries.find(({ path }) => path === state.cursor) ?? selectedEntries(state)[0]

function sorted(state: SftpPaneState): SftpPaneState {
  const { entries, sortKey, sortDir } = state
  const sortedEntries = sortKey === 'name' && sortDir === 'asc' ? entries : sortEntries(entries, sortKey, sortDir)
  return { ...state, sortedEntries, order: pathsOf(sortedEntries) }
}

function stillListed({ order, selection: { ids, anchor }, cursor }: SftpPaneState) {
  const kept = (path: string | null) => (path !== null && order.includes(path) ? path : null)
  return {
    selection: { ids: new Set(order.filter((path) => ids.has(path))), anchor: kept(anchor) },
    cursor: kept(cursor),
  }
}

function moveCursor(state: SftpPaneState, delta: number, mode: CursorMode): SftpPaneState {
  const { order, selection, cursor: from } = state
  const cursor = Number.isFinite(delta) ? stepCursor(order, from, delta) : (order.at(delta > 0 ? -1 : 0) ?? null)
  if (cursor === null) return state
  if (mode === 'cursor') return { ...state, cursor }
  const anchored = { ...selection, anchor: selection.anchor ?? from }
  return { ...state, cursor, selection: applyClick(anchored, cursor, { range: mode === 'extend' }, order) }
}
