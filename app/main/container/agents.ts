/*
 * Finds the path at which an SSH agent should listen and tells whether one answers there.
 * `detectAgents` probes the sources side by side and tries the candidate paths of each in order by
 * connecting to them, while `connectAgentPath` only looks which path exists. Both rely on the
 * environment that `agentEnvironment` collects.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { connect } from 'node:net'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { agentCandidates, type AgentEnvironment, SshAgentSource } from '#core-model/keys/agents'
import type { VelmarchApp } from '#services/app'

/**
 * For one path. Those of a source are tried in turn, so two silent ones take up to 3 seconds.
 */
const CONNECT_TIMEOUT_MS = 1500

type AgentProbe = InvokeAnswer<'sshAgent.detect'>[number]

export function agentEnvironment({ settings, platform }: VelmarchApp, home: string): AgentEnvironment {
  return { platform, home, sshAuthSock: process.env['SSH_AUTH_SOCK'], customPath: settings.get()['ssh.agentPath'] }
}

/** Undefined for the system's agent, which the core finds by itself. */
export function connectAgentPath(source: SshAgentSource, env: AgentEnvironment): string | undefined {
  if (source === 'system') return undefined
  const candidates = agentCandidates(source, env)
  // When no path exists the first is still returned, since undefined would mean the system's
  // agent.
  return candidates.find((path) => isPipe(path, env) || existsSync(path)) ?? candidates[0]
}

/** The expected path of each kind of agent, and whether an agent is running there. */
export function detectAgents(env: AgentEnvironment): Promise<AgentProbe[]> {
  return Promise.all(SshAgentSource.options.map((source) => probeSource(source, env)))
}

async function probeSource(source: SshAgentSource, env: AgentEnvironment): Promise<AgentProbe> {
  let first: AgentProbe | undefined
  for (const path of agentCandidates(source, env)) {
    const probe = { source, path, state: await probeAgentPath(path, env) }
    if (probe.state === 'found') return probe
    // With no running agent, the first path is reported with its own state, even if a later one
    // got further.
    first ??= probe
  }
  return first ?? { source, path: null, state: 'unset' }
}

async function probeAgentPath(path: string, env: AgentEnvironment): Promise<AgentProbe['state']> {
  if (isPipe(path, env)) return (await answers(path)) ? 'found' : 'missing'
  const entry = await stat(path).catch(() => undefined)
  if (!entry) return 'missing'
  if (env.platform !== 'win32' && !entry.isSocket()) return 'notSocket'
  return (await answers(path)) ? 'found' : 'unreachable'
}

/** Only connects: for a request, some agents would ask the person. */
function answers(path: string): Promise<boolean> {
  const socket = connect({ path })
  return once(socket, 'connect', { signal: AbortSignal.timeout(CONNECT_TIMEOUT_MS) })
    .then(
      () => true,
      () => false,
    )
    .finally(() => socket.destroy())
}

/**
 * Accepts both spellings, `\\.\pipe\name` and `//./pipe/name`. Such a path is not looked up as a
 * file first.
 */
function isPipe(path: string, { platform }: AgentEnvironment): boolean {
  return platform === 'win32' && /^(?:\\\\\.\\pipe\\|\/\/\.\/pipe\/)/.test(path)
}
