import { useMemo } from 'react'
import { type Resolvable, hostResolver } from '#core-model/hosts/resolve-host'
import { SECRET_PLACEHOLDER } from '#core-model/records/entity-secrets'
import {
  byId,
  useById,
  useGroups,
  useHosts,
  useIdentities,
  useKeysList,
  usePersonalCredentials,
  useSnippetsList,
} from '../../../../state/entities.ts'
import { useSettings } from '../../../../state/settings.ts'

export type EditorRecords = ReturnType<typeof useEditorRecords>

/** What a draft can refer to. Names come from every vault; only the editor's own offers choices. */
export function useEditorRecords(vaultId: string) {
  const { data: allHosts } = useHosts()
  const { data: storedIdentities } = useIdentities()
  const { data: credentials } = usePersonalCredentials()
  const groups = useById(useGroups().data)
  const keys = useById(useKeysList().data)
  const snippets = useById(useSnippetsList().data)
  const settings = useSettings((state) => state.settings)

  const hosts = useMemo(() => byId(allHosts?.filter((host) => host.vaultId === vaultId)), [allHosts, vaultId])
  const identities = useMemo(() => byId(storedIdentities?.map(withPassword)), [storedIdentities])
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
  return { vaultId, hosts, groups, identities, keys, snippets, resolve }
}

/** What the level would get if it set nothing, and what it gets as it is. */
export const resolveDraft = ({ resolve }: EditorRecords, level: Resolvable) => ({
  inherited: resolve({ ...level, config: {} }),
  effective: resolve(level),
})

/** A window is never given a stored password, but a hint is to show that there is one. */
function withPassword<Row extends { hasPassword?: boolean }>(row: Row) {
  return { ...row, password: row.hasPassword ? SECRET_PLACEHOLDER : null }
}
