import type { PaneSlotProps } from '../../frame/registry.ts'
import { Ghost } from './Ghost.tsx'
import { Popup } from './Popup.tsx'
import { useSuggestions } from './state.ts'

/** Only the small `Ghost` reads what changes with every key, so the list renders only when its items change. */
export function Autocomplete({ pane: { paneId } }: PaneSlotProps) {
  const hasGhost = useSuggestions(({ shown }) => shown?.paneId === paneId && shown.ghost !== null)
  const hasItems = useSuggestions(({ shown }) => shown?.paneId === paneId && shown.items.length > 0)
  return (
    <>
      {hasGhost && <Ghost paneId={paneId} />}
      {hasItems && <Popup paneId={paneId} />}
    </>
  )
}
