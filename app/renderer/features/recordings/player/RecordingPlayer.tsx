import { Pause, Play } from 'lucide-react'
import {
  type RefObject,
  memo,
  useCallback,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { Cast, CastMatch } from '#core-model/terminal/asciicast'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { icon } from '../../../kit/icons.tsx'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { onAppUnblocked } from '../../../state/lock.ts'
import { formatDuration, pieceCount, readPieces } from '../recordings.ts'
import { CastPlayer, PLAYBACK_SPEEDS, type PlayerState } from './cast-player.ts'
import { CastReader } from './cast-reader.ts'
import { CastScreen } from './cast-screen.ts'

interface Read {
  cast: Cast | string
  reader: CastReader
}

/** Pass a new key for another recording. One that has grown is read again only when the person asks for it. */
export function RecordingPlayer(props: { recording: SessionRecording }) {
  const { t } = useTranslation('recordings')
  const [recording, setRecording] = useState(props.recording)
  const [read, setRead] = useState<Read>()
  useEffect(() => {
    const leaving = new AbortController()
    const reader = new CastReader(pieceCount(recording))
    const show = (cast: Cast | string) => leaving.signal.aborted || setRead({ cast, reader })
    void reader.cast.then(show)
    let isRefused = false
    readPieces(recording, leaving.signal, (place, piece) => reader.add(place, piece)).catch((error: unknown) => {
      isRefused = true
      show(messageOf(error))
    })
    // A locked profile refuses to read, so what a lock has interrupted starts again.
    const stopWaiting = onAppUnblocked(() => isRefused && setRecording({ ...recording }))
    return () => {
      stopWaiting()
      leaving.abort()
      reader.dispose()
    }
  }, [recording])

  if (!read) return <ListSkeleton rowHeight={20} />
  const { cast, reader } = read
  return (
    <>
      {props.recording.byteLength > recording.byteLength && (
        <Button className="self-start" onClick={() => setRecording(props.recording)}>
          {t('player.readOn')}
        </Button>
      )}
      {typeof cast === 'string' ? (
        <Notice tone="warning" title={t('player.unreadable')}>
          {cast}
        </Notice>
      ) : cast.events.length === 0 ? (
        <EmptyState title={t('player.empty')} />
      ) : (
        <Player cast={cast} reader={reader} />
      )}
    </>
  )
}

function Player({ cast, reader }: { cast: Cast; reader: CastReader }) {
  const { t } = useTranslation('recordings')
  const area = useRef<HTMLDivElement>(null)
  const holder = useRef<HTMLDivElement>(null)
  const [playing, setPlaying] = useState<{ player: CastPlayer; screen: CastScreen }>()
  /** How a shorter text of the same recording was played. */
  const before = useRef<PlayerState>(undefined)
  useEffect(() => {
    const screen = new CastScreen(holder.current!, area.current!)
    const created = new CastPlayer(cast, screen, { skipIdle: true })
    if (before.current) resume(created, before.current)
    setPlaying({ player: created, screen })
    return () => {
      before.current = created.state
      created.dispose()
      screen.dispose()
    }
  }, [cast])

  return (
    <div className="flex shrink-0 grow flex-col gap-3">
      <div
        ref={area}
        role="group"
        aria-label={t('player.terminal')}
        tabIndex={0}
        className="h-64 grow overflow-auto rounded-md border"
      >
        <div ref={holder} className="min-h-full w-max min-w-full bg-(--ground)" />
      </div>
      {playing && (
        <>
          <PlayerControls player={playing.player} />
          <CastSearch {...playing} reader={reader} />
        </>
      )}
    </div>
  )
}

function resume(player: CastPlayer, { skipIdle, speed, position, playing }: PlayerState): void {
  player.setSkipIdle(skipIdle)
  player.setSpeed(speed)
  player.seek(position)
  if (playing) player.toggle()
}

const PlayIcon = icon(Play)
const PauseIcon = icon(Pause)

/** How long the slider must rest before the player seeks, since going back replays the recording from its start. */
const SEEK_SETTLE_MS = 150

function PlayerControls({ player }: { player: CastPlayer }) {
  const { t } = useTranslation('recordings')
  const { playing, position, duration, speed, skipIdle } = usePlayerState(player)
  const { scrubbed, scrub, settle } = useScrub(player)
  const shown = scrubbed ?? position
  const clock = `${formatDuration(shown * 1000)} / ${formatDuration(duration * 1000)}`

  function toggle() {
    settle()
    player.toggle()
  }

  return (
    <div role="toolbar" aria-label={t('player.controls')} className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <IconButton label={t(playing ? 'player.pause' : 'player.play')} variant="primary" onClick={toggle}>
        {playing ? <PauseIcon /> : <PlayIcon />}
      </IconButton>
      <Slider
        label={t('player.seek')}
        valueText={clock}
        min={0}
        max={Math.max(duration, 0.001)}
        step={0.1}
        value={shown}
        onChange={scrub}
        onCommit={settle}
      />
      <span className="text-sm text-muted tabular-nums">{clock}</span>
      <div className="flex items-center gap-3">
        <Select
          aria-label={t('player.speed')}
          className="w-20"
          value={String(speed)}
          options={PLAYBACK_SPEEDS.map((value) => ({ value: String(value), label: `${value}×` }))}
          onValueChange={(value) => player.setSpeed(Number(value))}
        />
        <Checkbox
          label={t('player.skipIdle')}
          checked={skipIdle}
          onCheckedChange={(isOn) => player.setSkipIdle(isOn)}
        />
      </div>
    </div>
  )
}

/** The slider's position until the player has reached it. */
function useScrub(player: CastPlayer) {
  const [scrubbed, setScrubbed] = useState<number>()
  const timer = useRef<number>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [player])

  function apply(seconds: number) {
    clearTimeout(timer.current)
    setScrubbed(undefined)
    player.seek(seconds)
  }
  return {
    scrubbed,
    scrub: (seconds: number) => {
      setScrubbed(seconds)
      clearTimeout(timer.current)
      timer.current = window.setTimeout(() => apply(seconds), SEEK_SETTLE_MS)
    },
    /** Seeks at once, without waiting for the slider to rest. */
    settle: () => scrubbed !== undefined && apply(scrubbed),
  }
}

interface SliderProps {
  value: number
  min: number
  max: number
  step: number
  label: string
  /** The value as screen readers say it. */
  valueText: string
  onChange: (value: number) => void
  /** Called when the pointer or key is released. */
  onCommit: () => void
}

function Slider({ value, min, max, step, label, valueText, onChange, onCommit }: SliderProps) {
  // The browser's slider stops at the last whole step before the end.
  const change = (chosen: number) => onChange(chosen + step > max ? max : chosen)
  return (
    <input
      type="range"
      min={min}
      max={max}
      step={step}
      value={value}
      aria-label={label}
      aria-valuetext={valueText}
      onChange={({ target }) => change(target.valueAsNumber)}
      onPointerUp={onCommit}
      onKeyUp={onCommit}
      className="h-4 min-w-24 flex-1 accent-primary"
    />
  )
}

/** Searches the session's output, and jumps to matches. */
function CastSearch({ reader, ...playing }: { player: CastPlayer; screen: CastScreen; reader: CastReader }) {
  const { t } = useTranslation('recordings')
  const [query, setQuery] = useState('')
  /** The matches of the newest query that was answered. */
  const [matches, setMatches] = useState<CastMatch[]>()
  const searched = useRef('')
  const searchAgain = useEffectEvent(() => query !== '' && reader.search(query))
  useEffect(() => {
    reader.onMatches(setMatches)
    searchAgain()
  }, [reader])
  return (
    <search className="flex flex-col gap-2">
      <SearchField
        aria-label={t('player.search')}
        placeholder={t('player.searchPlaceholder')}
        value={query}
        onChange={(query) => {
          setQuery(query)
          searched.current = query
          if (query !== '') reader.search(query)
        }}
      />
      {query !== '' && matches && <Matches matches={matches} searched={searched} {...playing} />}
    </search>
  )
}

interface MatchesProps {
  matches: readonly CastMatch[]
  searched: RefObject<string>
  player: CastPlayer
  screen: CastScreen
}

/** Memoized, so that it renders for new matches and not for each typed letter. */
const Matches = memo(function Matches({ matches, searched, player, screen }: MatchesProps) {
  const { t } = useTranslation('recordings')
  useDuration(player)

  function show(at: number) {
    const { index } = matches[at]!
    player.seek(player.timeOf(index))
    screen.find(searched.current, matches.slice(at + 1).filter((match) => match.index === index).length)
  }

  return (
    <ul aria-label={t('player.matches')} className="max-h-40 overflow-y-auto rounded-md border py-1">
      {matches.length === 0 && <li className="px-3 py-1 text-muted">{t('player.noMatches')}</li>}
      {matches.map(({ index, preview }, at) => (
        <li key={at}>
          <button
            type="button"
            onClick={() => show(at)}
            className="flex w-full items-baseline gap-3 px-3 py-1 text-left -outline-offset-2 hover:bg-hover"
          >
            <span className="shrink-0 text-sm text-muted tabular-nums">
              {formatDuration(player.timeOf(index) * 1000)}
            </span>
            <span className="truncate font-mono text-sm">{preview}</span>
          </button>
        </li>
      ))}
    </ul>
  )
})

/** Re-renders the component at every change, and in every frame while the recording plays. */
function usePlayerState(player: CastPlayer): PlayerState {
  const [state, setState] = useState(player.state)
  const { playing } = state
  useEffect(() => player.onChange(setState), [player])
  useEffect(() => {
    if (!playing) return undefined
    const drawFrame = () => {
      setState(player.state)
      frame = requestAnimationFrame(drawFrame)
    }
    let frame = requestAnimationFrame(drawFrame)
    return () => cancelAnimationFrame(frame)
  }, [player, playing])
  return state
}

/**
 * For components that show times of the recording: those change with its length when skipping idle time is turned on or
 * off.
 */
function useDuration(player: CastPlayer): number {
  const subscribe = useCallback((listener: () => void) => player.onChange(listener), [player])
  return useSyncExternalStore(subscribe, () => player.duration)
}
