import { useMemo } from 'react'
import type { Resolvable } from '#core-model/hosts/resolve-host'
import { byId, useById, useHosts, useSnippetsList } from '../../../../state/entities.ts'
import { useHostResolver } from '../../../../state/host-resolver.ts'

export type EditorRecords = ReturnType<typeof useEditorRecords>

/** What a draft can refer to. Names come from every vault; only the editor's own offers choices. */
export function useEditorRecords(vaultId: string) {
  const { data: allHosts } = useHosts()
  const snippets = useById(useSnippetsList().data)
  const hosts = useMemo(() => byId(allHosts?.filter((host) => host.vaultId === vaultId)), [allHosts, vaultId])
  return { vaultId, hosts, snippets, ...useHostResolver() }
}

/** What the level would get if it set nothing, and what it gets as it is. */
export const resolveDraft = ({ resolve }: EditorRecords, level: Resolvable) => ({
  inherited: resolve({ ...level, config: {} }),
  effective: resolve(level),
})
