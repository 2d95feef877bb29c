import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { hostResolver } from '#core-model/hosts/resolve-host'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import { byId, useGroups, useIdentities, useKeysList, usePersonalCredentials } from './entities.ts'
import { oncePerList } from './once-per-list.ts'
import { useSettings } from './settings.ts'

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

const withPasswords = oncePerList((identities: readonly EntityView<'identity'>[]) => identities.map(withPassword))

/** Windows never get stored passwords, but hints have to show that there is one. */
function withPassword<Row extends { hasPassword?: boolean }>(row: Row) {
  return { ...row, password: row.hasPassword ? SECRET_PLACEHOLDER : null }
}
