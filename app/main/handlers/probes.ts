/*
 * Answers questions about hosts, metrics, discovery, SSH agents and tmux. Some handlers wait for
 * `container.sessions()` or `container.core()`; others read `container.liveSessions`, which may be
 * absent, and then answer with a plain state. `discovery` and `presence` are taken from the
 * container once, at registration. The tmux requests share one helper that finds the place and
 * hands over a runner.
 */
import type { TmuxPlace } from '#contract/ipc/views/tmux'
import { agentCandidates } from '#core-model/keys/agents'
import { internalError } from '#core-model/errors'
import { changeTmux, listTmuxSessions, searchTmux, type TmuxRunner, withTmuxRunner } from '#sessions/tmux/tmux'
import { agentEnvironment, connectAgentPath, detectAgents } from '../container/agents.ts'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'

/** What windows ask about hosts, and about this computer's agents and ports, without a terminal. */
export function registerProbeHandlers(router: Router, container: AppContainer): void {
  router.handle('hosts.wake', async ({ hostId }) => (await container.sessions()).wake(hostId))
  router.handle('hosts.status', async ({ hostId, connect }) => {
    // Just showing the host's card does not start the core.
    const sessions = connect ? await container.sessions() : container.liveSessions
    // No live sessions, or no status for this host, both end as 'not-connected', so the window
    // gets a state either way.
    return sessions?.hostStatus(hostId, { connect }) ?? { state: 'not-connected' as const }
  })
  router.handle('hosts.reachability', async ({ hostId }) => {
    // Read for each request, so a changed setting counts from the next check.
    if (!container.app.settings.get()['hosts.reachability'])
      throw internalError('VALIDATION', 'Reachability checks are off (Settings › Connections & SSH)')
    return (await container.sessions()).reachability(hostId)
  })
  router.handle('metrics.sample', async ({ sessionId }) => {
    const sessions = container.liveSessions
    const session = sessions?.find(sessionId)
    if (!sessions || !session) return { state: 'off' as const }
    const { hostId, request } = session
    // Checked from left to right: a session without a host, or one that is not SSH, is answered
    // without resolving the host.
    const hasStrip =
      hostId && request.protocol === 'ssh' && (await container.app.hosts.resolve(hostId)).metricsStrip.value
    return hasStrip ? sessions.metrics.sample(session.connection) : { state: 'off' as const }
  })

  const { discovery, presence } = container
  // The snapshot is taken after the start has finished, not beside it.
  router.handle('discovery.start', () => discovery.start().then(() => discovery.snapshot()))
  router.handle('discovery.stop', () => {
    discovery.stop()
    return discovery.snapshot()
  })
  router.handle('discovery.get', () => discovery.snapshot())
  router.handle('presence.get', () => presence.snapshot())

  const agents = () => agentEnvironment(container.app, container.options.home)
  router.handle('sshAgent.detect', () => detectAgents(agents()))
  router.handle('sshAgent.test', async ({ source }) => {
    const env = agents()
    const path = connectAgentPath(source, env)
    const { keys } = await (await container.core()).request('agent.list', { path })
    // Without a path from `connectAgentPath`, the first system candidate is shown, or null if
    // there is none. The request above still gets the path as it was.
    return { path: path ?? agentCandidates('system', env)[0] ?? null, keys }
  })

  const at = async <Value>(place: TmuxPlace, work: (run: TmuxRunner) => Promise<Value>) =>
    withTmuxRunner(await container.sessions(), place, work)
  router.handle('tmux.list', ({ place }) => at(place, listTmuxSessions))
  router.handle('tmux.change', ({ place, change }) => at(place, (run) => changeTmux(run, change)))
  router.handle('tmux.search', ({ place, query }) => at(place, (run) => searchTmux(run, query)))
}
