import type { ImportWarning } from './import-records.ts'

/** The names of the key files that an import of ssh_config could not read or open, without duplicates. */
export function missingKeyFiles(warnings: readonly ImportWarning[]): string[] {
  const paths = warnings.flatMap(({ code, details, directive }) => {
    const { variant, path }: { variant?: unknown; path?: unknown } = Object(details)
    const isOfKey =
      variant === 'keyFile' || variant === 'keyPassphrase' || (variant === 'outside' && directive === 'IdentityFile')
    return code === 'IMPORT' && isOfKey && typeof path === 'string' ? path : []
  })
  return [...new Set(paths.map((path) => path.split(/[/\\]/).at(-1) ?? path))]
}
