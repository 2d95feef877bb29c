import { Pause, Play } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { icon } from '../../../kit/icons.tsx'
import { type CastPlayer, PLAYBACK_SPEEDS } from './cast-player.ts'
import { formatDuration } from './duration.ts'
import { usePlayerState } from './player-state.ts'
import { Slider } from './Slider.tsx'

const PlayIcon = icon(Play)
const PauseIcon = icon(Pause)

/** How long the slider must rest before the player seeks, since going back replays the recording from its start. */
const SEEK_SETTLE_MS = 150

export function PlayerControls({ player }: { player: CastPlayer }) {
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
