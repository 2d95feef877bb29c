import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { Cast } from '#core-model/terminal/asciicast'
import type { SessionRecording } from '#core-model/terminal/session-recording'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { onAppUnblocked } from '../../../state/lock.ts'
import { pieceCount, readPieces } from '../recordings.ts'
import { CastPlayer } from './cast-player.ts'
import { CastReader } from './cast-reader.ts'
import { CastScreen } from './cast-screen.ts'
import { CastSearch } from './CastSearch.tsx'
import { PlayerControls } from './PlayerControls.tsx'

interface Read {
  cast: Cast | string
  reader: CastReader
}

/** Pass a new key when the recording has grown. Otherwise changes to it are ignored. */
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
  if (typeof cast === 'string')
    return (
      <Notice tone="warning" title={t('player.unreadable')}>
        {cast}
      </Notice>
    )
  if (cast.events.length === 0) return <EmptyState title={t('player.empty')} />
  return <Player cast={cast} reader={reader} />
}

function Player({ cast, reader }: { cast: Cast; reader: CastReader }) {
  const { t } = useTranslation('recordings')
  const area = useRef<HTMLDivElement>(null)
  const holder = useRef<HTMLDivElement>(null)
  const [player, setPlayer] = useState<CastPlayer>()
  useEffect(() => {
    const screen = new CastScreen(holder.current!, area.current!)
    const created = new CastPlayer(cast, screen, { skipIdle: true })
    setPlayer(created)
    return () => {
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
      {player && (
        <>
          <PlayerControls player={player} />
          <CastSearch player={player} reader={reader} />
        </>
      )}
    </div>
  )
}
