import { useMemo } from 'react'
import type { Resolvable } from '#core-model/hosts/resolve-host'
import { byId, useHosts, useSnippetsList } from '../../../../state/entities.ts'
import { useHostResolver } from '../../../../state/host-resolver.ts'

export type EditorRecords = ReturnType<typeof useEditorRecords>

/**
 * The records that a draft can refer to. Names are resolved from every vault; choices come only from the editor's own.
 */
export function useEditorRecords(vaultId: string) {
  const { data: allHosts } = useHosts()
  const snippets = byId(useSnippetsList().data)
  const hosts = useMemo(() => byId(allHosts?.filter((host) => host.vaultId === vaultId)), [allHosts, vaultId])
  return { vaultId, hosts, snippets, ...useHostResolver() }
}

/** The settings that the host or group would inherit without its own, and those that it has. */
export const resolveDraft = ({ resolve }: EditorRecords, level: Resolvable) => ({
  inherited: resolve({ ...level, config: {} }),
  effective: resolve(level),
})
