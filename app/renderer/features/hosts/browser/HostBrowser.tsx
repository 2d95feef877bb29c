import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { resolveOs } from '#core-model/hosts/os-catalogue'
import { cn } from '../../../kit/cn.ts'
import { VirtualList, type VirtualListHandle } from '../../../kit/screens/VirtualList.tsx'
import { captionClass } from '../../../kit/styles.ts'
import { isViewOnly } from '../../../state/entities.ts'
import { entryCount, entryDomId } from '../model/entries.ts'
import { groupPath } from '../model/groups.ts'
import { useIsReachChecked } from '../reach/reachability.ts'
import { type Screen, liveStateOf } from '../screen/screen.ts'
import { clearSelection } from '../screen/selecting.ts'
import { CELL, EntryCount, FolderItem, HostItem, type TableColumns } from './EntryItems.tsx'
import { type Caption, type Line, layOut } from './lines.ts'

/**
 * Estimated heights in pixels at the default scale; for cards, including the gap below. Each line of another height
 * changes the height of the list when it scrolls into view, which repaints everything visible.
 */
const LINE_HEIGHT = { grid: 104, list: 36 }
/** The minimum width of a card, the gap between two, and the space for padding and scroll bar. */
const GRID_REM = { card: 14, gap: 0.5, margins: 2 }

const lineKey = ({ key }: Line): string => key

/** The folders and hosts of the screen, as cards or as rows. Only the lines in view are drawn. */
export function HostBrowser({ screen, now, empty }: { screen: Screen; now: number; empty: ReactNode }) {
  const { t } = useTranslation('hosts')
  const { result, view, cursor, cursorIndex, library } = screen
  const { folders, hosts } = result
  const frame = useRef<HTMLDivElement>(null)
  const list = useRef<VirtualListHandle>(null)
  const showsReach = useIsReachChecked()
  const isGrid = view === 'grid'
  const fitting = useFittingCards(frame)
  const columns = isGrid ? fitting : 1
  const lines = useMemo(() => layOut(result, columns, isGrid), [result, columns, isGrid])
  const table = useMemo(
    (): TableColumns => ({
      hasSystem: !isGrid && result.hosts.some((host) => resolveOs(host)),
      hasWhere: !isGrid && (result.flat || result.hosts.some(({ tagIds }) => tagIds.length > 0)),
    }),
    [result, isGrid],
  )

  // Another folder, search or order starts at the top. Changed records alone do not scroll the list.
  const cursorLine = cursorIndex < 0 ? undefined : lines.lineOfEntry(cursorIndex)
  const reveal = useEffectEvent((fallback?: number) => {
    const line = cursorLine ?? fallback
    if (line === 0) list.current?.scrollToTop()
    else if (line !== undefined) list.current?.scrollToIndex(line)
  })
  useLayoutEffect(() => reveal(), [cursor, cursorLine])
  useLayoutEffect(
    () => reveal(0),
    [result.currentGroupId, screen.query, screen.tagIds, screen.vaultId, screen.sort, view],
  )

  // Keyed by its place in the line: updating a card costs half as much as creating one.
  function drawEntry(index: number, place = 0): ReactNode {
    const entry = {
      view,
      current: index === cursorIndex,
      hasVaults: screen.vaults.length > 1,
      posInSet: index + 1,
    }
    const folder = folders[index]
    if (folder)
      return (
        <FolderItem
          key={place}
          {...entry}
          {...folder}
          path={result.flat ? groupPath(library.index.parentOf.get(folder.group.id) ?? null, library.index) : null}
          viewOnly={isViewOnly(screen.vaults, folder.group.vaultId)}
        />
      )
    const host = hosts[index - folders.length]!
    return (
      <HostItem
        key={place}
        {...entry}
        {...table}
        host={host}
        library={library}
        viewOnly={isViewOnly(screen.vaults, host.vaultId)}
        selected={screen.selection.ids.has(host.id)}
        isShown={host === screen.shown}
        showsPath={result.flat}
        showsReach={showsReach}
        live={liveStateOf(screen, host.id)}
        lastUsedAt={screen.lastUsed.get(host.id)}
        now={now}
      />
    )
  }

  function drawLine(line: Line): ReactNode {
    if ('caption' in line) return <CaptionLine caption={line.caption} className={isGrid ? 'px-0.5' : 'px-2'} />
    if (!isGrid) return drawEntry(line.start)
    return (
      <div
        className="grid gap-2 pb-2 contain-layout"
        style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
      >
        {Array.from({ length: line.count }, (_, at) => drawEntry(line.start + at, at))}
      </div>
    )
  }

  function clearOnBackground({ target, currentTarget }: MouseEvent): void {
    // React also passes on clicks in a card's menu, although it is in a portal elsewhere.
    const isInside = target instanceof Element && currentTarget.contains(target)
    if (isGrid && isInside && !target.closest('[role=option], button')) clearSelection(screen)
  }

  return (
    <div ref={frame} className="flex min-h-0 flex-1 flex-col">
      {!isGrid && lines.length > 0 && <TableHeader {...table} isFlat={result.flat} />}
      <EntryCount value={entryCount(result)}>
        <VirtualList
          // The measured heights are valid for one view only.
          key={view}
          ref={list}
          role="listbox"
          aria-label={t('browse.label')}
          aria-multiselectable
          aria-activedescendant={cursor !== null && cursorIndex >= 0 ? entryDomId(cursor) : undefined}
          data-hosts-list
          data-columns={columns}
          tabIndex={0}
          className={cn('[scrollbar-gutter:stable]', isGrid ? 'pr-1.5 pl-4' : 'pl-2')}
          inset={isGrid ? 12 : 4}
          overscan={isGrid ? 1 : 3}
          items={lines}
          estimateSize={LINE_HEIGHT[view]}
          getKey={isGrid ? lineKey : undefined}
          renderItem={drawLine}
          loading={screen.isLoading && !screen.error}
          empty={empty}
          onClick={clearOnBackground}
        />
      </EntryCount>
    </div>
  )
}

function TableHeader({ hasSystem, hasWhere, isFlat }: TableColumns & { isFlat: boolean }) {
  const { t } = useTranslation('hosts')
  return (
    <div
      aria-hidden
      className={`${captionClass} flex shrink-0 gap-3 overflow-hidden border-b py-1.5 pr-9 pl-4 [scrollbar-gutter:stable]`}
    >
      <span className={CELL.name}>{t('browse.columns.name')}</span>
      <span className={CELL.address}>{t('browse.columns.address')}</span>
      {hasSystem && <span className={CELL.system}>{t('browse.columns.os')}</span>}
      {hasWhere && <span className={isFlat ? CELL.path : CELL.where}>{t('browse.columns.group')}</span>}
      <span className={CELL.status}>{t('browse.columns.status')}</span>
    </div>
  )
}

function CaptionLine({ caption, className }: { caption: Caption; className: string }) {
  const { t } = useTranslation('hosts')
  return (
    <div aria-hidden className={cn('truncate pt-2 pb-1.5 text-sm font-semibold text-muted', className)}>
      {caption === 'hosts'
        ? t('list.label')
        : t('browse.section', {
            name: caption.tagId === null ? t('browse.untagged') : caption.name,
            count: caption.count,
          })}
    </div>
  )
}

/** How many cards fit into a row. */
function useFittingCards(frame: RefObject<HTMLElement | null>): number {
  const [count, setCount] = useState(1)
  useLayoutEffect(() => {
    const element = frame.current!
    function measure(): void {
      const { card, gap, margins } = GRID_REM
      const width = element.clientWidth / parseFloat(getComputedStyle(document.documentElement).fontSize)
      // The list has no width while the detail covers it.
      if (width > 0) setCount(Math.max(1, Math.floor((width - margins + gap) / (card + gap))))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [frame])
  return count
}
