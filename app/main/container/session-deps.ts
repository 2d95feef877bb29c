/*
 * Gives the session services their access to the profile: records, history, settings, policies,
 * and the keys and agents of the own SSH setup. Almost everything is a thin call through `app()`.
 * The exception is `update`, the transaction on which both ways of changing a stored record are
 * built. `home` is the folder that the lookups in the SSH setup start from.
 */
import { homedir } from 'node:os'
import type { Entity } from '#core-model/records/entities'
import type { VelmarchApp } from '#services/app'
import { deviceMeta } from '#services/approvals/approvals'
import { accountPeople } from '#services/account/people'
import type { EntityService } from '#services/context'
import { getVault, isPersonalKind } from '#services/vaults/vault-rules'
import type { SessionDeps } from '#sessions/connect/ports'
import { knownToSsh } from '../import/known-to-ssh.ts'
import { readKeyFiles, typedConnectOf } from '../import/linked-connect.ts'
import { agentEnvironment, connectAgentPath } from './agents.ts'

/** The open profile as the session services see it. `app` is called at every use, since profiles change. */
export function profileDeps(
  app: () => VelmarchApp,
  home = homedir(),
): Omit<SessionDeps, 'core' | 'prompts' | 'linkedConnect'> {
  // Reads, changes and writes one record within a single transaction, so that the change is based
  // on what is stored. `change` returns undefined to leave the record alone. The result is true
  // only if something was written: an unknown id gives false.
  const update = (
    id: string,
    change: (stored: Entity) => Entity | undefined,
    write: (entities: EntityService, changed: Entity) => Promise<unknown>,
  ) =>
    app()
      .entities.by('device')
      .transaction(async (entities) => {
        const stored = await entities.get(id)
        const changed = stored && change(stored)
        if (changed) await write(entities, changed)
        return changed !== undefined
      })

  return {
    entities: {
      get: (id) => app().entities.get(id),
      find: (type, id, vaultId) => app().entities.find(type, id, vaultId),
      list: (type, vaultId) => app().entities.list(type, vaultId),
      listAll: (type) => app().entities.listAll(type),
    },
    writer: {
      save: (entity) => app().entities.by('device').save(entity),
      update: (id, change) => update(id, change, (entities, changed) => entities.save(changed)),
      // Differs from `update` by the vault. In a personal vault the record is saved as usual; in
      // any other the stored item is rewritten directly, past `entities.save`. There `change` runs
      // a second time on the item, so it must have no side effects, and an undefined result keeps
      // the item.
      note: (id, change) =>
        update(id, change, async (entities, changed) => {
          const { context } = entities
          if (isPersonalKind(await getVault(context, changed.vaultId))) await entities.save(changed)
          else await context.store.rewriteItems([id], (entity) => change(entity) ?? entity)
        }),
    },
    history: {
      addCommand: (run) => app().history.addCommand(run),
      addConnection: (made) => app().history.addConnection(made),
      commandsOf: (vaultId, hostId) => app().history.commandsOf(vaultId, hostId),
    },
    meta: {
      // Made for each call, because the store belongs to the application that is open at the
      // moment.
      get: (key) => deviceMeta(app().store).get(key),
      set: (key, value) => deviceMeta(app().store).set(key, value),
    },
    people: accountPeople(() => app().account),
    clock: Date.now,
    settledTime: () => app().entities.context.settledTime(),
    settings: () => app().settings.get(),
    vaults: () => app().vaults.list(),
    policy: (scope) => app().policy.effectiveFor(scope),
    connectContext: (hostId) => app().hosts.buildConnectContext(hostId),
    hostName: (host) => app().hostName(host),
    typedConnect: (hop) => typedConnectOf(hop, home),
    knownToSsh: () => knownToSsh(home),
    readKeyFiles: (paths) => readKeyFiles(paths, home),
    // The setting is read at every call, so a changed agent source applies from the next question
    // on.
    agentPath: () => connectAgentPath(app().settings.get()['ssh.agentSource'], agentEnvironment(app(), home)),
  }
}
