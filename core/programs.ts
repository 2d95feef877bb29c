import { type ChildProcessWithoutNullStreams, spawn, type SpawnOptionsWithoutStdio } from 'node:child_process'
import { accessSync, closeSync, constants, openSync, statSync } from 'node:fs'
import { devNull } from 'node:os'
import { delimiter, join } from 'node:path'

/** The terminals that are open. Whoever holds the descriptor of one can type into it. */
export const openTerminals = new Set<{ fd: number }>()

/**
 * Starts a program with pipes for its standard streams, and without the descriptors of our terminals. Their library
 * lets every child inherit them, and Node can neither mark nor close them; it can put the null device in their place.
 */
export function spawnProgram(
  file: string,
  args: readonly string[],
  options: Omit<SpawnOptionsWithoutStdio, 'stdio'>,
): ChildProcessWithoutNullStreams {
  const nothing = openSync(devNull, 'r')
  const stdio: ('pipe' | number | undefined)[] = ['pipe', 'pipe', 'pipe']
  for (const { fd } of openTerminals) stdio[fd] = nothing
  try {
    // The types know of the pipes only where there are no further entries.
    return spawn(file, args, {
      ...options,
      stdio: Array.from(stdio, (entry) => entry ?? 'ignore'),
    }) as ChildProcessWithoutNullStreams
  } finally {
    closeSync(nothing)
  }
}

/** The file of a program, given by its path or by its name. */
export function findProgram(name: string): string | undefined {
  const folders = name.includes('/') ? [''] : (process.env['PATH'] ?? '').split(delimiter)
  return folders.map((folder) => (folder ? join(folder, name) : name)).find(isExecutable)
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
