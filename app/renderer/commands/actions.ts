import type { ActionId } from '#core-model/settings/shortcuts'
import { holdKeys } from '../kit/layers/hold-keys.ts'
import { isAppBlocked } from '../state/lock.ts'

/** Returns false when it has not handled the action: a key then goes on to the page. */
export type ActionHandler = () => unknown

type Registrations = Map<ActionId, ActionHandler[]>
const handlers: Registrations = new Map()
const overrides: Registrations = new Map()

export const registerAction = (id: ActionId, handler: ActionHandler): (() => void) => register(handlers, id, handler)

/** Used by a screen while it is shown, so that a key runs the screen's own command. */
export const registerActionOverride = (id: ActionId, override: ActionHandler): (() => void) =>
  register(overrides, id, override)

export const hasAction = (id: ActionId): boolean => Boolean(handlers.get(id)?.length || overrides.get(id)?.length)

/** What was asked for before its feature was loaded; undefined once all are. */
let early: Set<ActionId> | undefined

/** Until the returned function runs them, keeps actions that no feature has registered yet, and what is typed after them. */
export function keepEarlyActions(): () => void {
  early = new Set()
  return () => {
    const ids = early
    early = undefined
    ids?.forEach(runAction)
    void typeHeldKeys?.()
  }
}

let typeHeldKeys: (() => Promise<void>) | undefined

/**
 * Runs the newest override, else the newest handler. Keys, menus and the palette all use this, so the lock is checked
 * here.
 */
export function runAction(id: ActionId): boolean {
  if (isAppBlocked()) return false
  if (early && !hasAction(id)) {
    early.add(id)
    typeHeldKeys ??= holdKeys()
    return true
  }
  return [overrides, handlers].some((registrations) => {
    const newest = registrations.get(id)?.at(-1)
    return newest !== undefined && newest() !== false
  })
}

/**
 * Actions whose default keys have a meaning in shells and terminal programs: Ctrl+E, Ctrl+L, Ctrl+/, Alt with a digit.
 */
export const yieldsToTerminal = (id: string): boolean =>
  id.startsWith('nav.') || ['sidebar.toggle', 'hosts.edit', 'help.field', 'terminal.local'].includes(id)

function register(registrations: Registrations, id: ActionId, handler: ActionHandler): () => void {
  const list = registrations.get(id) ?? []
  registrations.set(id, list)
  list.push(handler)
  return () => {
    const at = list.lastIndexOf(handler)
    if (at >= 0) list.splice(at, 1)
  }
}
