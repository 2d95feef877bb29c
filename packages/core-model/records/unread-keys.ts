// The importer writes this warning and the hosts screen parses it, so both are in this file.
import type { ImportWarning } from './import-records.ts'

const UNREAD_KEY = /^IdentityFile '(.*)' for host '.*' could not be read$/s

export function unreadKeyWarning(path: string, alias: string): ImportWarning {
  return { directive: 'IdentityFile', message: `IdentityFile '${path}' for host '${alias}' could not be read` }
}

/** The names of the key files that an import of ssh_config could not read, without duplicates. */
export function missingKeyFiles(warnings: readonly ImportWarning[]): string[] {
  const paths = warnings.flatMap(({ directive, message }) =>
    directive === 'IdentityFile' ? (UNREAD_KEY.exec(message)?.[1] ?? []) : [],
  )
  return [...new Set(paths.map((path) => path.split(/[/\\]/).at(-1) ?? path))]
}
