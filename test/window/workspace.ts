import { vi } from 'vitest'
import { utf8 } from '#core-model/bytes'
import type { Host } from '#core-model/hosts/hosts'
import { resolveHostConfig } from '#core-model/hosts/resolve-host'
import { defaultSettings } from '#core-model/settings/settings'
import { registerConnectFeature } from '../../app/renderer/features/connect/register.ts'
import { registerTerminalWorkspace } from '../../app/renderer/features/terminal/register.ts'
import type { TerminalSpec } from '../../app/renderer/workspace/panes.ts'
import { sessionOfPane } from '../../app/renderer/workspace/runtime/runtimes.ts'
import { tabs } from '../../app/renderer/workspace/tabs.ts'
import type { Answers } from './bridge.ts'
import { forThisTest, openWindow } from './frame.tsx'

export const QUICK: TerminalSpec = {
  protocol: 'ssh',
  target: { quick: { username: 'ada', address: 'web', port: 2222 } },
}
export const LONG_TIMEOUT = { timeout: 40_000 }

/** The answer of "hosts.resolve" for a host without groups, with the default settings. */
export const resolvedAlone = (host: Host) =>
  resolveHostConfig(host, {
    defaults: defaultSettings(),
    keysById: new Map(),
    groupsById: new Map(),
    identitiesById: new Map(),
  })

/** Opens a window with working terminals. Its sessions are "s1", "s2" and so on. */
export async function openWorkspace(answers: Answers = {}) {
  let opened = 0
  const main = await openWindow({
    'session.open': () => ({ sessionId: `s${++opened}` }),
    'session.close': () => {},
    'session.resize': () => {},
    'session.shown': () => {},
    'session.type': () => ({ problem: null, hasBegun: false }),
    'snippets.approval': () => null,
    'window.mayClose': () => ({ mayClose: true }),
    ...answers,
  })
  forThisTest(registerTerminalWorkspace(), registerConnectFeature())
  return {
    main,
    /** The texts that were typed for the person. "⏎" marks those that were run. */
    typed: () => main.asked('session.type').map(({ text, run }) => text + (run ? '⏎' : '')),
    /** Opens a session, and returns its pane's id when it is ready. */
    open: async (spec = QUICK, split?: 'right'): Promise<string> => {
      const paneId = tabs.openSession(spec, { split })
      main.emit('session.state', {
        sessionId: await vi.waitUntil(() => sessionOfPane(paneId), LONG_TIMEOUT),
        state: 'ready',
      })
      return paneId
    },
    /** Settles when the widget has parsed the output. */
    print: async (sessionId: string, output: string | Uint8Array<ArrayBuffer>): Promise<void> => {
      const before = main.sent('session.ack').length
      main.emit('session.data', { sessionId, data: typeof output === 'string' ? utf8(output) : output })
      await vi.waitUntil(() => main.sent('session.ack').length > before, LONG_TIMEOUT)
    },
  }
}
