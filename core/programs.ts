import { type ChildProcessWithoutNullStreams, spawn, type SpawnOptionsWithoutStdio } from 'node:child_process'
import { accessSync, closeSync, constants, openSync, statSync } from 'node:fs'
import { devNull } from 'node:os'
import { delimiter, join } from 'node:path'

/** All open terminals. Whoever holds a terminal's file descriptor can type into it. */
export const openTerminals = new Set<{ fd: number }>()

/**
 * Starts a program with pipes for its standard streams, and without the file descriptors of our terminals. node-pty
 * lets every child process inherit them, and Node.js can neither mark nor close them, but it can replace them with the
 * null device.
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
    // The types know the pipes only for exactly three entries.
    return spawn(file, args, {
      ...options,
      stdio: Array.from(stdio, (entry) => entry ?? 'ignore'),
    }) as ChildProcessWithoutNullStreams
  } finally {
    closeSync(nothing)
  }
}

/** The executable for a path or a name. Undefined if there is none. */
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
