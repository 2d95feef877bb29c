/*
 * Registers the palette as an overlay and shows it according to the UI store. `openPalette` writes
 * the mode and then the open flag; `PaletteOverlay` reads both and renders the dialog unless the
 * app is blocked. The mode is also the dialog's key, so a change of mode while it is open starts
 * afresh, with an empty query and no picked hosts.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { create } from 'zustand'
import { registerAction } from '../../commands/actions.ts'
import { getTabRenderer, registerOverlay, useRegistered } from '../../frame/registry.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { useIsAppBlocked } from '../../state/lock.ts'
import { useUiStore } from '../../state/ui.ts'
import { type PaletteMode, prepareHosts } from './entries.ts'
import { PaletteDialog } from './PaletteDialog.tsx'

const usePaletteMode = create<{ mode: PaletteMode }>(() => ({ mode: 'all' }))

export function registerPaletteFeature(): () => void {
  return stopAll(
    registerOverlay({ id: 'palette', order: 1000, component: PaletteOverlay }),
    registerAction('palette.open', () => openPalette()),
  )
}

function openPalette(mode: PaletteMode = 'all'): void {
  usePaletteMode.setState({ mode })
  useUiStore.getState().setPaletteOpen(true)
}

const closePalette = (): void => useUiStore.getState().setPaletteOpen(false)

function PaletteOverlay() {
  const isOpen = useUiStore(({ paletteOpen }) => paletteOpen)
  const { mode } = usePaletteMode()
  const isAppBlocked = useIsAppBlocked()
  const hasTerminals = useRegistered(getTabRenderer) !== undefined

  // The handler exists only while something can render tabs. The "newTab" row follows from that,
  // since it is listed only while "tab.new" has a handler.
  useEffect(() => (hasTerminals ? registerAction('tab.new', () => openPalette('new-tab')) : undefined), [hasTerminals])
  // The render below already hides the dialog while the app is blocked. Clearing the flag keeps it
  // from coming back when the block ends.
  useEffect(() => {
    if (isAppBlocked && isOpen) closePalette()
  }, [isAppBlocked, isOpen])

  const client = useQueryClient()
  useEffect(() => {
    if (isAppBlocked || !hasTerminals) return undefined
    const idle = requestIdleCallback(() => void prepareHosts(client))
    return () => cancelIdleCallback(idle)
  }, [client, isAppBlocked, hasTerminals])

  return (
    isOpen &&
    !isAppBlocked && <PaletteDialog key={mode} mode={mode} hasTerminals={hasTerminals} onClose={closePalette} />
  )
}
