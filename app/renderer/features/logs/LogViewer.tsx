import { type ReactNode, memo, useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { PaneProps } from '../../frame/registry.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { SearchField } from '../../kit/controls/SearchField.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../kit/display/LoadFailure.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { ChevronIcon } from '../../kit/icons.tsx'
import { ListSkeleton } from '../../kit/screens/ListSkeleton.tsx'
import { useKept } from '../../state/kept.ts'
import { MAX_MARKS, findMatches, foldCase } from './log-search.ts'
import { useLogText } from './logs.ts'

/** A log in its own tab. */
export function LogViewerPane({ pane }: PaneProps<'log'>) {
  return (
    <div className="flex size-full flex-col p-3">
      <LogViewer logId={pane.logId} place={pane.paneId} />
    </div>
  )
}

interface LogViewerProps {
  logId: string
  /** The search and the position outlive the view until the end of what has this id. */
  place: string
}

/** The text of a log with a search. Fills the rest of a column. */
export function LogViewer({ logId, place }: LogViewerProps) {
  const { t } = useTranslation('logs')
  const log = useLogText(logId)
  const [query, setQuery] = useKept(place, 'query', '')
  const [current, setCurrent] = useKept(place, 'match', 0)
  const text = log.data?.text ?? ''
  const folded = useMemo(() => foldCase(text), [text])
  const matches = useMemo(() => findMatches(folded, query), [folded, query])
  const marked = useMemo(() => matches.slice(0, MAX_MARKS), [matches])
  const count = matches.length
  const step = (by: 1 | -1) => setCurrent((current + by + marked.length) % marked.length)

  if (log.error) return <LoadFailure error={log.error} onRetry={log.refetch} />
  if (log.isPending) return <ListSkeleton rowHeight={20} />
  if (text === '') return <EmptyState title={t('viewer.empty')} />
  return (
    <div className="flex min-h-80 flex-1 flex-col gap-2">
      {log.data.truncated && <Notice tone="warning">{t('viewer.truncated')}</Notice>}
      <div className="flex items-center gap-2">
        <SearchField
          aria-label={t('viewer.search')}
          placeholder={t('viewer.searchPlaceholder')}
          value={query}
          onChange={(text) => {
            setQuery(text)
            setCurrent(0)
          }}
          className="max-w-80 flex-1"
        />
        {query !== '' && (
          <>
            <span role="status" className="text-sm text-muted tabular-nums">
              {count > MAX_MARKS ? t('viewer.matchCountCapped', { max: MAX_MARKS }) : t('viewer.matchCount', { count })}
            </span>
            <IconButton label={t('viewer.previous')} disabled={count < 2} onClick={() => step(-1)}>
              <ChevronIcon direction="up" />
            </IconButton>
            <IconButton label={t('viewer.next')} disabled={count < 2} onClick={() => step(1)}>
              <ChevronIcon direction="down" />
            </IconButton>
          </>
        )}
      </div>
      <LogText text={text} matches={marked} matchLength={query.length} current={current} place={place} />
    </div>
  )
}

/** Characters in a block: enough to fill a screen, few enough that ten megabytes are only some hundred blocks. */
const BLOCK_LENGTH = 16_384
/** The height of a text line in rem, to estimate the height of blocks out of view. */
const LINE_HEIGHT = 1.25

interface Block {
  text: string
  start: number
  lineCount: number
}

interface LogTextProps {
  text: string
  /** The start of each match, in order. All matches have the same length. */
  matches: readonly number[]
  matchLength: number
  /** The index of the match that is scrolled to. */
  current: number
  place: string
}

/** The first visible block, and how many pixels of it are above the view. Blocks out of view have estimated heights. */
interface Position {
  block: number
  offset: number
}

const START: Position = { block: 0, offset: 0 }

/**
 * A log may have a hundred thousand lines. The browser lays out only visible blocks, and yet all text can be selected.
 */
function LogText({ text, matches, matchLength, current, place }: LogTextProps) {
  const { t } = useTranslation('logs')
  const scroller = useRef<HTMLDivElement>(null)
  const blocks = useMemo(() => blocksOf(text), [text])
  const marks = useMemo(() => marksOf(blocks, matches), [blocks, matches])
  const currentStart = matches[current]

  useEffect(() => {
    if (currentStart !== undefined)
      scroller.current?.querySelector('[data-current]')?.scrollIntoView({ block: 'center' })
  }, [currentStart, matchLength])

  const [position, setPosition] = useKept(place, 'position', START)
  const restore = useEffectEvent((view: HTMLElement) => {
    const block = view.children[position.block]
    if (position !== START && block instanceof HTMLElement) view.scrollTop = block.offsetTop + position.offset
  })
  const remember = useEffectEvent((view: HTMLElement) => {
    const tops = Array.from(view.children, (block) => (block as HTMLElement).offsetTop)
    const block = Math.max(
      0,
      tops.findLastIndex((top) => top <= view.scrollTop),
    )
    setPosition({ block, offset: view.scrollTop - tops[block]! })
  })
  useLayoutEffect(() => {
    const view = scroller.current!
    return () => remember(view)
  }, [])
  // After the effect that scrolls to the match.
  useEffect(() => restore(scroller.current!), [])

  return (
    // The background is not on the scrolling element, where the browser would draw a translucent one in two shades.
    <div className="flex min-h-0 flex-1 rounded-md bg-hover">
      <div
        ref={scroller}
        role="document"
        tabIndex={0}
        aria-label={t('viewer.content')}
        className="relative flex-1 overflow-y-auto rounded-md px-3 py-2 font-mono text-sm/5 wrap-anywhere whitespace-pre-wrap select-text"
      >
        {blocks.map((block, at) => (
          <TextBlock
            key={block.start}
            block={block}
            marks={marks.get(at) ?? NO_MARKS}
            markLength={marks.has(at) ? matchLength : 0}
            current={isWithin(block, currentStart) ? currentStart : undefined}
          />
        ))}
      </div>
    </div>
  )
}

const NO_MARKS: readonly number[] = []

interface TextBlockProps {
  block: Block
  marks: readonly number[]
  markLength: number
  current: number | undefined
}

const TextBlock = memo(function TextBlock({ block, marks, markLength, current }: TextBlockProps) {
  const { text, start, lineCount } = block
  const parts: ReactNode[] = []
  let end = 0
  for (const mark of marks) {
    const from = mark - start
    const isCurrent = mark === current
    parts.push(
      text.slice(end, from),
      <mark
        key={mark}
        data-current={isCurrent || undefined}
        className={isCurrent ? 'bg-primary text-on-primary' : 'bg-warning-surface text-text outline outline-warning/50'}
      >
        {text.slice(from, from + markLength)}
      </mark>,
    )
    end = from + markLength
  }
  return (
    <div style={{ contentVisibility: 'auto', containIntrinsicSize: `auto none auto ${lineCount * LINE_HEIGHT}rem` }}>
      {parts}
      {text.slice(end) || '\n'}
    </div>
  )
})

/** Splits at line ends and drops the line feeds there, since each block starts a new line. */
function blocksOf(text: string): Block[] {
  const blocks: Block[] = []
  for (let start = 0; start <= text.length;) {
    const lineEnd = text.indexOf('\n', start + BLOCK_LENGTH)
    const end = lineEnd < 0 ? text.length : lineEnd
    const content = text.slice(start, end)
    blocks.push({ text: content, start, lineCount: content.split('\n').length })
    start = end + 1
  }
  return blocks
}

/** The matches by block index. */
function marksOf(blocks: readonly Block[], matches: readonly number[]): Map<number, number[]> {
  let at = 0
  return Map.groupBy(matches, (match) => {
    while (!isWithin(blocks[at]!, match)) at++
    return at
  })
}

const isWithin = ({ start, text }: Block, place: number | undefined): place is number =>
  place !== undefined && place >= start && place <= start + text.length
