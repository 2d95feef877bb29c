/*
 * Derives the place of each file and folder of a profile from the profile's own folder, by joining
 * names alone and without touching the disk.
 */
import { join } from 'node:path'

export type ProfilePaths = ReturnType<typeof profilePaths>

export function profilePaths(dir: string) {
  return {
    dir,
    db: join(dir, 'velmarch.db'),
    secrets: join(dir, 'secrets.bin'),
    editTemp: join(dir, 'edit-in-place'),
    unsentEdits: join(dir, 'unsent-edits'),
    uploadTemp: join(dir, 'terminal-uploads'),
    pullTemp: join(dir, 'fetched-files'),
    windowBounds: join(dir, 'window-bounds.json'),
    snapshots: join(dir, 'snapshots'),
    terminalBackground: join(dir, 'terminal-background'),
  }
}

/** A time for use in file names, which sort in order of time: 2026-12-21T18-30-05Z. */
export function fileStamp(time: number): string {
  // Windows refuses colons in file names, so they become hyphens; the cut to 19 characters drops
  // the milliseconds.
  return `${new Date(time).toISOString().slice(0, 19).replaceAll(':', '-')}Z`
}
