import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'

/** Creates a folder that only this user can access. */
export async function makePrivateFolder(parent: string, prefix: string): Promise<string> {
  await mkdir(parent, { recursive: true, mode: 0o700 })
  return mkdtemp(join(parent, prefix))
}

export function removeFolder(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true })
}
