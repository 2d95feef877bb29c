import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { findIn } from '#core-model/records/vault-records'
import { byName } from '../../format/collate.ts'
import type { Searchable } from '../../kit/screens/record-list.ts'
import { byId, isViewOnly, useSnippetsList, useVaults } from '../../state/entities.ts'
import { useEntities } from '../../state/queries.ts'
import type { Snippet } from '../../workspace/snippets/sending.ts'

export type SnippetPackage = EntityView<'snippet_package'>

export interface SnippetRow {
  id: string
  snippet: Snippet
  /** Undefined if the package was deleted. */
  snippetPackage: SnippetPackage | undefined
  viewOnly: boolean
}

/** Which snippets to show: "all", a package's id, or "none" for those without a package. */
export type PackageFilter = string

const NO_PACKAGES: SnippetPackage[] = []

/** All snippets by name, those that match the filter, and the count for each package. */
export function useSnippetRows(filter: PackageFilter) {
  const source = useSnippetsList()
  const { data: packages = NO_PACKAGES } = useEntities('snippet_package')
  const { data: vaults } = useVaults()

  const all = useMemo(() => {
    const packageById = byId(packages)
    return (source.data ?? []).toSorted(byName).map((snippet): Searchable<SnippetRow> => {
      const { id, name, description, script, packageId, vaultId } = snippet
      return {
        row: {
          id,
          snippet,
          snippetPackage: findIn(vaultId, packageById, packageId),
          viewOnly: isViewOnly(vaults, vaultId),
        },
        text: `${name}\n${description}\n${script}`,
      }
    })
  }, [source.data, packages, vaults])

  const counts = useMemo(() => {
    const byFilter = new Map<PackageFilter, number>([['all', all.length]])
    for (const { row } of all) {
      const filter = filterOf(row)
      byFilter.set(filter, (byFilter.get(filter) ?? 0) + 1)
    }
    return byFilter
  }, [all])

  return {
    source,
    all,
    shown: useMemo(() => (filter === 'all' ? all : all.filter(({ row }) => filterOf(row) === filter)), [all, filter]),
    packages: useMemo(() => packages.toSorted(byName), [packages]),
    counts,
  }
}

const filterOf = ({ snippetPackage }: SnippetRow): PackageFilter => snippetPackage?.id ?? 'none'
