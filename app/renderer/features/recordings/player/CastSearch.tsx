import { memo, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { CastMatch } from '#core-model/terminal/asciicast'
import { SearchField } from '../../../kit/controls/SearchField.tsx'
import type { CastPlayer } from './cast-player.ts'
import type { CastReader } from './cast-reader.ts'
import { formatDuration } from './duration.ts'
import { useDuration } from './player-state.ts'

/** Searches the session's output, and jumps to matches. */
export function CastSearch({ player, reader }: { player: CastPlayer; reader: CastReader }) {
  const { t } = useTranslation('recordings')
  const [query, setQuery] = useState('')
  /** The matches of the newest query that was answered. */
  const [matches, setMatches] = useState<CastMatch[]>()
  useEffect(() => reader.onMatches(setMatches), [reader])
  return (
    <search className="flex flex-col gap-2">
      <SearchField
        aria-label={t('player.search')}
        placeholder={t('player.searchPlaceholder')}
        value={query}
        onChange={(query) => {
          setQuery(query)
          if (query !== '') reader.search(query)
        }}
      />
      {query !== '' && matches && <Matches matches={matches} player={player} />}
    </search>
  )
}

/** Memoized, so that it renders for new matches and not for each typed letter. */
const Matches = memo(function Matches({ matches, player }: { matches: readonly CastMatch[]; player: CastPlayer }) {
  const { t } = useTranslation('recordings')
  useDuration(player)
  return (
    <ul aria-label={t('player.matches')} className="max-h-40 overflow-y-auto rounded-md border py-1">
      {matches.length === 0 && <li className="px-3 py-1 text-muted">{t('player.noMatches')}</li>}
      {matches.map(({ index, preview }, at) => (
        <li key={at}>
          <button
            type="button"
            onClick={() => player.seek(player.timeOf(index))}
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
