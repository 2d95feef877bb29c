import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

/**
 * Builds a software security key and returns the path of its library, for the variable SSH_SK_PROVIDER. The PIN is
 * 1234.
 */
export function buildSecurityKey(folder: string): string {
  const library = join(folder, 'security-key.so')
  const source = join(import.meta.dirname, 'security-key.c')
  execFileSync('gcc', ['-shared', '-fPIC', '-o', library, source, '-l:libcrypto.so.3'])
  return library
}
