import { create } from 'zustand'
import type { EventPayload } from '#contract/ipc/messages'
import { on } from '../../bridge.ts'
import { without } from '../../state/without.ts'
import { paneOfSession } from '../../workspace/status.ts'
import { tabs } from '../../workspace/tabs.ts'

export type MacroView = EventPayload<'macro.state'>

/** By pane id. A macro may start while its terminal is hidden, and then wait for half an hour. */
export const useMacroViews = create<Record<string, MacroView>>(() => ({}))
const { getState, setState } = useMacroViews

export const followMacros = (): (() => void) =>
  on('macro.state', (view) => {
    const paneId = paneOfSession(view.sessionId)
    if (!paneId) return
    const closed = Object.keys(getState()).filter((id) => !tabs.getPane(id))
    const others = without(getState(), paneId, ...closed)
    setState(view.state === 'cancelled' ? others : { ...others, [paneId]: view }, true)
  })

export const hideMacro = (paneId: string): void => setState(without(getState(), paneId), true)
