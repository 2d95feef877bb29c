/*
 * Tells the person that typed text was cut, as long as the pane is connected. `followCutLines`
 * must be running for this, as it copies the bridge's events into the store that `CutLine` reads.
 */
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { on } from '../../../bridge.ts'
import type { PaneSlotProps } from '../../../frame/registry.ts'
import { useLostTyping } from '../../../kit/layers/keyboard.ts'
import { useIsConnected } from '../../../workspace/status.ts'

/** The sessions that do not get what is typed now, because they have lost the beginning of the line. */
const useCutLines = create<{ sessionIds: readonly string[] }>(() => ({ sessionIds: [] }))

export const followCutLines = (): (() => void) =>
  on('session.cutLine', ({ sessionId, isCut }) =>
    useCutLines.setState(({ sessionIds }) => {
      // Taking the id out first keeps it unique when the same cut is reported twice: a, b with a
      // cut again becomes b, a.
      const others = sessionIds.filter((id) => id !== sessionId)
      return { sessionIds: isCut ? [...others, sessionId] : others }
    }),
  )

export function CutLine({ pane: { paneId, sessionId } }: PaneSlotProps) {
  const { t } = useTranslation('terminal')
  // Selects a boolean, so a change for another session does not render this pane again.
  const isCut = useCutLines(({ sessionIds }) => sessionId !== null && sessionIds.includes(sessionId))
  const isLost = useLostTyping((lost) => lost.paneId === paneId)
  const isConnected = useIsConnected(paneId)
  if (!(isCut || isLost) || !isConnected) return null
  return (
    <p
      role="status"
      className="pointer-events-none absolute inset-x-2 bottom-2 mx-auto w-fit rounded-lg border bg-raised px-3 py-2 text-sm shadow-floating"
    >
      {t('typing.cut')}
    </p>
  )
}
