/*
 * Keeps the registered add-ons and connects them to terminals. Attaching yields hooks, which are
 * stored on the runtime itself: events are offered to those, and detaching disposes of them.
 */
import { type AddonHooks, type TerminalAddon, type TerminalRuntime, runtimes } from './runtimes.ts'

const addons = new Set<TerminalAddon>()

/** Also attaches it to open terminals. Returns the function that detaches it from all. */
export function registerTerminalAddon(addon: TerminalAddon): () => void {
  addons.add(addon)
  for (const runtime of runtimes.values()) attachAddon(runtime, addon)
  return () => {
    addons.delete(addon)
    for (const runtime of runtimes.values()) detachAddon(runtime, addon)
  }
}

export const attachAddons = (runtime: TerminalRuntime): void => addons.forEach((addon) => attachAddon(runtime, addon))
export const detachAddons = (runtime: TerminalRuntime): void => addons.forEach((addon) => detachAddon(runtime, addon))

/** Offers an event to the pane's add-ons in order, until one handles it. */
export const isTakenByAddon = (paneId: string, offer: (hooks: AddonHooks) => boolean | void): boolean =>
  runtimes.get(paneId)?.addons.some(({ hooks }) => offer(hooks) === true) ?? false

function attachAddon(runtime: TerminalRuntime, addon: TerminalAddon): void {
  const hooks = addon.attach(runtime)
  // The lowest `order` is offered events first, and equal ones keep the order in which they were
  // attached. A new array leaves a loop over the old one undisturbed.
  runtime.addons = [...runtime.addons, { addon, hooks }].sort((a, b) => a.addon.order - b.addon.order)
  hooks.onOptions?.(runtime.options)
}

function detachAddon(runtime: TerminalRuntime, addon: TerminalAddon): void {
  // Undefined if the add-on is not attached here: the filter then drops nothing, and nothing is
  // disposed of.
  const attached = runtime.addons.find((entry) => entry.addon === addon)
  runtime.addons = runtime.addons.filter((entry) => entry !== attached)
  attached?.hooks.dispose?.()
}
