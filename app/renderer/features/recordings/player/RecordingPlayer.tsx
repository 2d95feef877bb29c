import { useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type Cast, parseAsciicast } from '#core-model/terminal/asciicast'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { CastPlayer } from './cast-player.ts'
import { CastScreen } from './cast-screen.ts'
import { CastSearch } from './CastSearch.tsx'
import { PlayerControls } from './PlayerControls.tsx'

/** Plays a recording that was read as text. */
export function RecordingPlayer({ cast: text }: { cast: string }) {
  const { t } = useTranslation('recordings')
  const cast = useMemo(() => readCast(text), [text])
  if (!cast) return <Notice tone="warning">{t('player.unreadable')}</Notice>
  if (cast.events.length === 0) return <EmptyState title={t('player.empty')} />
  return <Player cast={cast} text={text} />
}

function Player({ cast, text }: { cast: Cast; text: string }) {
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
          <CastSearch player={player} text={text} />
        </>
      )}
    </div>
  )
}

function readCast(text: string): Cast | undefined {
  try {
    return parseAsciicast(text)
  } catch {
    // The notice says all that a person can use: no recording can be mended here.
    return undefined
  }
}
