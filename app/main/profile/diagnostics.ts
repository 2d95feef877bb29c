/*
 * Builds a plain text report about a profile that did not open, from the classified failure, facts
 * about the host and the sizes of the two main files. The files are only measured, not opened, so
 * the report also works when their content is damaged.
 */
import { stat } from 'node:fs/promises'
import { codeOf, type ProfileFailure } from './failure.ts'
import type { ProfilePaths } from './paths.ts'
import type { SecretMode } from './secrets-file.ts'

export interface HostFacts {
  appVersion: string
  platform: string
  arch: string
  osRelease: string
  shell: { name: string; version?: string | undefined }
  /** "available (<backend>)" or "unavailable (<reason>)". */
  secretStorage: string
  logDir: string
}

/** Text that a person can paste into a request for help with a profile that does not open. */
export async function profileDiagnostics(
  paths: ProfilePaths,
  { step, reason, code, detail, stack }: ProfileFailure,
  facts: HostFacts & { secretsMode: SecretMode | undefined },
): Promise<string> {
  // The mode is undefined if the failure came before it was known; the report then says
  // 'undetermined'.
  const { appVersion, platform, arch, osRelease, shell, secretStorage, secretsMode = 'undetermined', logDir } = facts
  return [
    'Velmarch could not open its data',
    `version: ${appVersion} (${platform}-${arch}, OS ${osRelease}, ${shell.name} ${shell.version ?? '?'})`,
    `profile folder: ${paths.dir}`,
    `step: ${step}`,
    `reason: ${reason} (${code})`,
    `error: ${detail}`,
    `secret storage: ${secretStorage}; secrets file format: ${secretsMode}`,
    `secrets.bin: ${await sizeOf(paths.secrets)}`,
    `velmarch.db: ${await sizeOf(paths.db)}`,
    `log folder: ${logDir}`,
    '',
    stack,
  ].join('\n')
}

function sizeOf(file: string): Promise<string> {
  // A failed `stat` becomes text instead of a rejection, so a missing or unreadable file does not
  // cost the rest of the report. ENOENT gives 'missing'; EACCES gives 'unreadable (EACCES)'.
  return stat(file).then(
    ({ size }) => `${size} bytes`,
    (error: unknown) => (codeOf(error) === 'ENOENT' ? 'missing' : `unreadable (${codeOf(error)})`),
  )
}
