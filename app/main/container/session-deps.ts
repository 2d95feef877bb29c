import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { agentCandidates } from '#core-model/agents'
import type { VelmarchApp } from '#services/app'
import { accountPeople } from '#services/people'
import type { SessionDeps } from '#sessions/connect/ports'

/** The open profile as the session services see it. It is asked for at every use. */
export function profileDeps(app: () => VelmarchApp, home = homedir()): Omit<SessionDeps, 'core' | 'prompts'> {
  return {
    entities: {
      get: (id) => app().entities.get(id),
      list: (type, vaultId) => app().entities.list(type, vaultId),
    },
    writer: {
      save: (entity, options) => app().entities.save(entity, options),
      delete: (id) => app().entities.delete([id]),
    },
    logs: {
      putChunk: (logId, index, bytes) => app().store.logChunks.put(logId, index, bytes),
      getChunk: (logId, index) => app().store.logChunks.get(logId, index),
      deleteLog: (logId) => app().store.logChunks.deleteLog(logId),
      deleteChunksFrom: (logId, index) => app().store.logChunks.deleteFrom(logId, index),
    },
    meta: {
      get: (key) => app().store.meta.get(`device.${key}`),
      set: (key, value) => app().store.meta.set(`device.${key}`, value),
    },
    people: accountPeople(() => app().account),
    deviceName: app().deviceName,
    clock: Date.now,
    settings: () => app().settings.get(),
    vaults: () => app().vaults.list(),
    policy: (scope) => app().policy.effectiveFor(scope),
    connectContext: (hostId) => app().hosts.buildConnectContext(hostId),
    agentPath: () => connectAgentPath(app(), home),
  }
}

/** None for the system's agent, which the core finds by itself. */
function connectAgentPath({ settings, platform }: VelmarchApp, home: string): string | undefined {
  const { 'ssh.agentSource': source, 'ssh.agentPath': customPath } = settings.get()
  if (source === 'system') return undefined
  const candidates = agentCandidates(source, { platform, home, customPath })
  return candidates.find((path) => existsSync(path)) ?? candidates[0]
}
