import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import type { HostContext } from '#core-model/hosts/host-search'
import type { Host } from '#core-model/hosts/hosts'
import { hostResolver, placeResolver } from '#core-model/hosts/resolve-host'
import { placeOf, placeText } from '#core-model/hosts/route'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import { byId, useGroups, useIdentities, useKeysList, usePersonalCredentials, useTags } from './entities.ts'
import { oncePerList } from './once-per-list.ts'
import { currentSettings, useSettings } from './settings.ts'

/** Resolves hosts and drafts in the window, and returns the records that it uses. While some load, they are missing. */
export function useHostResolver() {
  const lists = [useIdentities(), usePersonalCredentials(), useGroups(), useKeysList()] as const
  const [{ data: storedIdentities }, { data: credentials }, { data: storedGroups }, { data: storedKeys }] = lists
  const [groups, keys] = [byId(storedGroups), byId(storedKeys)]
  const settings = useSettings((state) => state.settings)

  const identities = byId(storedIdentities && withPasswords(storedIdentities))
  const resolve = useMemo(
    () =>
      hostResolver({
        groupsById: groups,
        identitiesById: identities,
        keysById: keys,
        defaults: settings,
        personalCredentialFor(hostId) {
          const own = credentials?.filter(({ targetHostId }) => targetHostId === hostId)
          return own?.sort((a, b) => b.updatedAt - a.updatedAt).map(withPassword)[0]
        },
      }),
    [groups, identities, keys, settings, credentials],
  )
  return { groups, identities, keys, resolve, isLoading: lists.some(({ isLoading }) => isLoading) }
}

interface HostPlaces extends HostContext {
  sshPortOf: (host: Host) => number
}

/**
 * Where hosts lead, as a connection does, and what else they are found by; for lists of any length. Without what they
 * inherit while that loads.
 */
export function useHostContext(): HostPlaces {
  return contextOf([useTags().data, useGroups().data, useIdentities().data, usePersonalCredentials().data])
}

type Lists = [
  tags: EntityView<'tag'>[] | undefined,
  groups: EntityView<'group'>[] | undefined,
  identities: EntityView<'identity'>[] | undefined,
  credentials: EntityView<'personal_credential'>[] | undefined,
]

let last: { lists: Lists; context: HostPlaces } | undefined

/** The same for all who ask, since search indexes are kept for it. */
function contextOf(lists: Lists): HostPlaces {
  if (last?.lists.every((list, at) => list === lists[at])) return last.context
  const [tags, groups, identities, credentials] = lists
  const ownLogins = new Map(
    credentials
      ?.toReversed()
      .sort((a, b) => a.updatedAt - b.updatedAt)
      .map((row) => [row.targetHostId, withPassword(row)]),
  )
  const resolve = placeResolver({
    groupsById: byId(groups),
    identitiesById: byId(identities && withPasswords(identities)),
    keysById: new Map(),
    defaults: currentSettings(),
    personalCredentialFor: (hostId) => ownLogins.get(hostId),
  })
  const targets = new WeakMap<Host, string>()
  const context: HostPlaces = {
    tags: byId(tags),
    groups: byId(groups),
    targetOf(host) {
      const target = targets.get(host) ?? placeText(placeOf(host, resolve(host)))
      targets.set(host, target)
      return target
    },
    sshPortOf: (host) => resolve(host).sshPort.value ?? 22,
  }
  last = { lists, context }
  return context
}

const withPasswords = oncePerList((identities: readonly EntityView<'identity'>[]) => identities.map(withPassword))

/** Windows never get stored passwords, but hints have to show that there is one. */
function withPassword<Row extends { hasPassword?: boolean }>(row: Row) {
  return { ...row, password: row.hasPassword ? SECRET_PLACEHOLDER : null }
}
