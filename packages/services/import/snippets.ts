/*
 * Imports a JSON file of snippets into one vault. The text is read before the transaction starts,
 * so a file that cannot be read fails before any record is touched. Inside, package names are
 * turned into ids through a map of the vault's packages that grows with each new one, and each
 * snippet is then compared with those present by package, name and script.
 */
import { newRecord } from '#core-model/ids'
import type { Snippet } from '#core-model/snippets/snippets'
import { readSnippetsFile } from '#core-model/snippets/snippets-file'
import type { EntityService } from '../context.ts'

/**
 * Adds the snippets that the vault does not have yet and changes no others, so importing a file twice has no further
 * effect.
 */
export async function importSnippetsJson(entities: EntityService, text: string, vaultId: string) {
  const file = readSnippetsFile(text)
  return entities.transaction(async (inner) => {
    const now = inner.context.clock()
    const report = { snippets: 0, packages: 0, skipped: 0 }
    const packageIds = new Map((await inner.list('snippet_package', vaultId)).map(({ name, id }) => [name, id]))
    // Saves a package at its first use and remembers its id, so that a name that recurs in the
    // file gives one package and is counted once.
    const packageIdOf = async (name: string): Promise<string> => {
      const known = packageIds.get(name)
      if (known) return known
      const { id } = await inner.save({ ...newRecord(vaultId, now), type: 'snippet_package', name })
      packageIds.set(name, id)
      report.packages++
      return id
    }
    // This also creates packages that no snippet of the file refers to.
    for (const { name } of file.packages) await packageIdOf(name)

    const present = new Set((await inner.list('snippet', vaultId)).map(identityOf))
    for (const { package: packageName, kind, ...content } of file.snippets) {
      const snippet: Snippet = {
        ...newRecord(vaultId, now),
        ...content,
        type: 'snippet',
        packageId: packageName ? await packageIdOf(packageName) : null,
        targetHostIds: [],
        ...(kind && kind !== 'command' && { kind }),
      }
      // The package must be resolved by now, because its id is part of the identity: the same name
      // and script in another package is a new snippet.
      if (present.has(identityOf(snippet))) report.skipped++
      else {
        await inner.save(snippet)
        // Without this, a snippet that the file has twice would be saved twice.
        present.add(identityOf(snippet))
        report.snippets++
      }
    }
    return report
  })
}

const identityOf = ({ packageId, name, script }: Snippet): string => [packageId, name, script].join('\0')
