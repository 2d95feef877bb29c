import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Cast } from '#core-model/terminal/asciicast'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import type { CastPieces } from './cast-pieces.ts'
import { CastPlayer } from './cast-player.ts'
import { CastScreen } from './cast-screen.ts'
import { CastSearch } from './CastSearch.tsx'
import { PlayerControls } from './PlayerControls.tsx'

interface RecordingPlayerProps {
  cast: Cast
  /** What it was read from. */
  pieces: CastPieces
}

export function RecordingPlayer(recording: RecordingPlayerProps) {
  const { t } = useTranslation('recordings')
  if (recording.cast.events.length === 0) return <EmptyState title={t('player.empty')} />
  return <Player {...recording} />
}

function Player({ cast, pieces }: RecordingPlayerProps) {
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
          <CastSearch player={player} pieces={pieces} />
        </>
      )}
    </div>
  )
}
