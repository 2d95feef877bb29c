import { overlayOpen } from '../../kit/layers/key-target.ts'
import { holdKeys } from '../../kit/layers/hold-keys.ts'
import { currentSettings } from '../../state/settings.ts'
import { tabOps } from '../tab-ops.ts'
import { tabs } from '../tabs.ts'
import type { createTerminal } from '../terminal/controller.ts'
import { attachAddons, detachAddons } from './addons.ts'
import { copySelection, handleBinary, handleInput, sendSize } from './input.ts'
import { optionsOf } from './look.ts'
import { outputHooks, resumeOsc52 } from './output.ts'
import './runtime.css'
import { type TerminalRuntime, focusTerminal, runtimes, setTabStop } from './runtimes.ts'

/** The containers of terminals by pane id. One may exist before the widget's code is loaded. */
const containers = new Map<string, HTMLElement>()

/** Created on demand. Undefined if the pane was closed while the widget's code was loading. */
export async function ensureRuntime(paneId: string): Promise<TerminalRuntime | undefined> {
  const isNext = tabOps.hasKeyboard(paneId) && !runtimes.has(paneId) && !overlayOpen()
  const typeHeldKeys = isNext ? holdKeys() : undefined
  try {
    const widget = await import('../terminal/widget.ts')
    // Sixty hosts may be opened at once. With one task for each, the window reacts in between.
    await new Promise((resolve) => setTimeout(resolve))
    if (tabs.getPane(paneId)?.kind !== 'terminal') return undefined
    return runtimes.get(paneId) ?? createRuntime(paneId, widget.createTerminal)
  } finally {
    void typeHeldKeys?.()
  }
}

/** Shows the pane's terminal in the container and keeps it fitted, until the returned function is called. */
export function attach(paneId: string, container: HTMLElement): () => void {
  containers.set(paneId, container)
  place(paneId)
  // Not immediately: a new split is not laid out yet, and the program would get a size that is never shown.
  const resized = new ResizeObserver(() => runtimes.get(paneId)?.ctl.fit())
  resized.observe(container)
  return () => {
    resized.disconnect()
    // A moved pane is already in its new container.
    if (containers.get(paneId) !== container) return
    containers.delete(paneId)
    // Delayed, because the focus is still moving away from the terminal, which would cause another layout.
    requestIdleCallback(() => place(paneId))
  }
}

export function disposeRuntime(paneId: string): void {
  const runtime = runtimes.get(paneId)
  if (!runtime) return
  detachAddons(runtime)
  runtimes.delete(paneId)
  runtime.ctl.dispose()
  runtime.el.remove()
}

function createRuntime(paneId: string, create: typeof createTerminal): TerminalRuntime {
  const el = document.createElement('div')
  el.className = 'velmarch-terminal-host'
  el.dataset['paneId'] = paneId
  // A terminal that is not shown yet stays out of the page, where opening it would restyle everything.
  containers.get(paneId)?.append(el)

  const options = optionsOf(paneId)
  const ctl = create(el, options, outputHooks(paneId))
  const runtime: TerminalRuntime = {
    paneId,
    el,
    ctl,
    options,
    hasOutput: false,
    host: {},
    osc52: 'ask',
    addons: [],
  }
  runtimes.set(paneId, runtime)
  if (el.isConnected) {
    ctl.fit()
  } else {
    // Its programs start before it is shown, and mostly it will be as large as the one in view.
    const { cols, rows } = runtimes.get(tabOps.focusedPane()?.paneId ?? '')?.ctl.raw ?? ctl.raw
    ctl.raw.resize(cols, rows)
  }
  // These listeners end with the widget.
  ctl.onInput((text) => handleInput(paneId, text))
  ctl.onBinary((text) => handleBinary(paneId, text))
  ctl.onResize(() => sendSize(paneId))
  ctl.raw.onKey(() => resumeOsc52(runtime))
  el.addEventListener('pointerdown', () => resumeOsc52(runtime))
  // A search also selects text, but then its bar has the focus.
  ctl.raw.onSelectionChange(
    () => currentSettings().copyOnSelect && el.contains(document.activeElement) && copySelection(paneId),
  )
  attachAddons(runtime)
  setTabStop(paneId)
  // The pane was focused before its terminal existed.
  if (containers.has(paneId) && tabOps.focusedPane()?.paneId === paneId && !overlayOpen()) focusTerminal(paneId)
  return runtime
}

function place(paneId: string): void {
  const el = runtimes.get(paneId)?.el
  const mount = mountOf(paneId)
  if (el && el.parentElement !== mount) mount.append(el)
}

const mountOf = (paneId: string): HTMLElement => containers.get(paneId) ?? parkingLot()

/** The parent of terminals that no pane shows. */
export function parkingLot(): HTMLElement {
  const existing = document.querySelector<HTMLElement>('[data-terminal-parking-lot]')
  if (existing) return existing
  const lot = document.createElement('div')
  lot.toggleAttribute('data-terminal-parking-lot', true)
  return document.body.appendChild(lot)
}
