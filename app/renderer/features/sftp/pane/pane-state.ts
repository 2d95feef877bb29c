import type { FsEntry } from '#core-model/files/fs-entry'
import {
  type ClickModifiers,
  EMPTY_SELECTION,
  type Gone,
  type Selection,
  applyClick,
  selectAll,
  stepCursor,
} from '../../../kit/screens/selection.ts'
import type { OpenedTarget, PaneTarget } from '../../../workspace/files/targets.ts'
import type { FsTarget } from '../../../workspace/files/transfers.ts'
import { type SortDir, type SortKey, orderOf, reorder, sortByName } from './entries.ts'
import type { PathProblem } from './typed-path.ts'

/** A listed folder, with what the person has marked in it. Whatever acts on files takes one of these. */
export interface Folder {
  readonly target: FsTarget
  readonly path: string
  /** Sorted by name. */
  readonly entries: readonly FsEntry[]
  /** In display order. */
  readonly sortedEntries: readonly FsEntry[]
  readonly selection: Selection
  readonly cursor: string | null
  /** The entry that had the cursor, once it was deleted or renamed, and the order that it was in. */
  readonly gone?: Gone
}

export interface SftpPaneState {
  target: PaneTarget
  status: 'idle' | 'connecting' | 'loading' | 'ready' | 'error'
  /** Null until the target is open. */
  fsTarget: FsTarget | null
  home: string
  transport: OpenedTarget['transport'] | null
  /** Null before the first listing, and from the moment that the person opens another folder. */
  folder: Folder | null
  /** The folder that the person leaves. It stays on the screen until the next one has been listed. */
  leaving: Folder | null
  /** The text typed into the path field; null while that shows the path. */
  pathDraft: string | null
  pathProblem: PathProblem | null
  error: string | null
  /** The error means that the channel has closed, so only a new one helps. */
  isChannelLost: boolean
  /** The folder that the error is about, if the host's administrator may list it. */
  denied: string | null
  /** The lost channel will be open again without the person's doing. */
  isReturning: boolean
  /** The number of running requests other than listings. */
  working: number
  /** A deletion that takes long. */
  removing: Removing | null
  showHidden: boolean
  sortKey: SortKey
  sortDir: SortDir
}

export interface Removing {
  removed: number
  stop: () => void
}

type Listing = Pick<Folder, 'target' | 'path' | 'entries'>
type CursorMode = 'cursor' | 'extend' | 'select'

export type SftpPaneAction =
  | { type: 'connecting'; target: PaneTarget }
  | ({ type: 'connected' } & OpenedTarget)
  | { type: 'relabel'; label: string }
  | { type: 'loading'; path: string }
  /** `keepsDraft`: the person did not ask for another folder, so the typed path stays. */
  | ({ type: 'loaded'; keepsDraft?: boolean } & Listing)
  | { type: 'error'; message: string; isChannelLost?: boolean; denied?: string | null; keepsDraft?: boolean }
  | { type: 'returning'; isReturning: boolean }
  | { type: 'working'; change: 1 | -1 }
  | { type: 'removing'; removing: Removing | null }
  | { type: 'setPathDraft'; value: string | null }
  | { type: 'pathProblem'; problem: PathProblem }
  | { type: 'toggleHidden' }
  | { type: 'setSort'; key: SortKey }
  | { type: 'setSortDir'; dir: SortDir }
  | MarkAction

/** Does nothing while there is no `folder`. */
type MarkAction =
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
  folder: null,
  leaving: null,
  ...NO_DRAFT,
  error: null,
  isChannelLost: false,
  denied: null,
  isReturning: false,
  working: 0,
  removing: null,
  showHidden,
  sortKey: 'name',
  sortDir: 'asc',
})

export function reducer(state: SftpPaneState, action: SftpPaneAction): SftpPaneState {
  const { target, sortKey, sortDir, working, removing } = state
  const shown = shownFolder(state)
  switch (action.type) {
    case 'connecting': {
      const status = action.target.kind === 'none' ? 'idle' : 'connecting'
      return { ...initialState(state.showHidden), target: action.target, status, sortKey, sortDir, working, removing }
    }
    case 'connected':
      return { ...state, fsTarget: action.fsTarget, home: action.home, transport: action.transport }
    case 'relabel':
      return 'label' in target ? { ...state, target: { ...target, label: action.label } } : state
    case 'loading': {
      const stays = shown?.path === action.path
      const folders = stays ? { folder: shown, leaving: null } : { folder: null, leaving: shown }
      return { ...state, ...folders, status: 'loading', error: null, isChannelLost: false, denied: null }
    }
    case 'loaded': {
      const isSame = shown?.path === action.path
      const folder = listed(action, state, isSame ? shown : undefined)
      return { ...state, ...(!(isSame && action.keepsDraft) && NO_DRAFT), status: 'ready', folder, leaving: null }
    }
    case 'error': {
      const { message: error, isChannelLost = false, denied = null, keepsDraft } = action
      const status = shown ? 'ready' : 'error'
      return {
        ...state,
        ...(!keepsDraft && NO_DRAFT),
        status,
        folder: shown,
        leaving: null,
        error,
        isChannelLost,
        denied,
      }
    }
    case 'returning':
      return { ...state, isReturning: action.isReturning }
    case 'removing':
      return { ...state, removing: action.removing }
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
    default:
      return { ...state, folder: state.folder && mark(state.folder, action) }
  }
}

/** Only for showing it: what is done to files is done in `folder`. */
export const shownFolder = ({ folder, leaving }: SftpPaneState): Folder | null => folder ?? leaving
export const shownPath = (state: SftpPaneState): string => shownFolder(state)?.path ?? ''

export const selectedEntries = ({ sortedEntries, selection }: Folder): FsEntry[] =>
  sortedEntries.filter(({ path }) => selection.ids.has(path))

/** The entries that a row's menu or drag acts on. */
export const scopeOf = (folder: Folder, entry: FsEntry): FsEntry[] =>
  folder.selection.ids.has(entry.path) ? selectedEntries(folder) : [entry]

export const cursorEntry = (folder: Folder): FsEntry | undefined =>
  folder.sortedEntries.find(({ path }) => path === folder.cursor) ?? selectedEntries(folder)[0]

type Sorting = Pick<SftpPaneState, 'sortKey' | 'sortDir'>

/** What was marked in an earlier listing of the folder stays marked. */
function listed({ target, path, entries }: Listing, sorting: Sorting, before?: Folder): Folder {
  const folder = inOrder(
    { target, path, selection: EMPTY_SELECTION, cursor: null, entries: sortByName(entries) },
    sorting,
  )
  if (!before) return folder
  const order = orderOf(folder.sortedEntries)
  const { ids, anchor } = before.selection
  const kept = (marked: string | null) => (marked !== null && order.includes(marked) ? marked : null)
  const selection = { ids: new Set(order.filter((id) => ids.has(id))), anchor: kept(anchor) }
  const cursor = kept(before.cursor)
  const isGone = cursor === null && before.cursor !== null
  const gone = isGone ? { id: before.cursor, order: orderOf(before.sortedEntries) } : before.gone
  return { ...folder, selection, cursor, gone }
}

function sorted(state: SftpPaneState): SftpPaneState {
  const { folder, leaving } = state
  return { ...state, folder: folder && inOrder(folder, state), leaving: leaving && inOrder(leaving, state) }
}

const inOrder = (folder: Omit<Folder, 'sortedEntries'>, { sortKey, sortDir }: Sorting): Folder => ({
  ...folder,
  sortedEntries: reorder(folder.entries, sortKey, sortDir),
})

function mark(folder: Folder, action: MarkAction): Folder {
  const { selection } = folder
  const order = orderOf(folder.sortedEntries)
  switch (action.type) {
    case 'click':
      return { ...folder, selection: applyClick(selection, action.path, action, order), cursor: action.path }
    case 'selectAll':
      return { ...folder, selection: selectAll(order) }
    case 'clearSelection':
      return { ...folder, selection: EMPTY_SELECTION }
    default:
      return moveCursor(folder, action.delta, action.mode)
  }
}

function moveCursor(folder: Folder, delta: number, mode: CursorMode): Folder {
  const { selection, cursor: from, gone } = folder
  const order = orderOf(folder.sortedEntries)
  const cursor = Number.isFinite(delta) ? stepCursor(order, from, delta, gone) : (order.at(delta > 0 ? -1 : 0) ?? null)
  if (cursor === null) return folder
  if (mode === 'cursor') return { ...folder, cursor }
  const anchored = { ...selection, anchor: selection.anchor ?? from }
  return { ...folder, cursor, selection: applyClick(anchored, cursor, { range: mode === 'extend' }, order) }
}
