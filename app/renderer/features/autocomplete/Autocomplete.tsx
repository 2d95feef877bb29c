import type { PaneSlotProps } from '../../frame/registry.ts'
import { Ghost } from './Ghost.tsx'
import { Popup } from './Popup.tsx'
import { useSuggestions } from './state.ts'

/** What changes with every key is read by the small ghost alone, and the list is drawn only when it is another. */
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
