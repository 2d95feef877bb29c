import { type InTurn, lanes } from '../lanes.ts'
import { type Facts, type FileSystem, typeOf } from './file-system.ts'

/** Enough to hide the way to a far host, and far below the handles that a server allows. */
const AT_ONCE = 32

export interface Visitor {
  /** Before a folder is listed. */
  enter?: (path: string, facts: Facts) => Promise<void> | void
  /** After all that a folder holds. */
  leave?: (path: string, facts: Facts) => Promise<void> | void
}

/** Visits an entry and all below it, many at once. Follows no link. */
export function walk(
  files: FileSystem,
  root: string,
  facts: Facts,
  { enter, leave }: Visitor,
  signal: AbortSignal,
): Promise<void> {
  const inTurn = turns(signal)
  const visit = async (path: string, facts: Facts): Promise<void> => {
    if (enter) await inTurn(() => enter(path, facts))
    if (typeOf(facts) === 'dir') {
      const children = await inTurn(() => files.list(path))
      await Promise.all(children.map((child) => visit(files.paths.join(path, child.name), child.facts)))
    }
    if (leave) await inTurn(() => leave(path, facts))
  }
  return visit(root, facts)
}

/** For many requests of one task: none begins after one has failed. */
export function turns(signal: AbortSignal): InTurn {
  const failed = new AbortController()
  const inTurn = lanes(AT_ONCE)
  return (job) =>
    inTurn(async () => {
      signal.throwIfAborted()
      failed.signal.throwIfAborted()
      try {
        return await job()
      } catch (error) {
        failed.abort(error)
        throw error
      }
    })
}

/** Without the separators at its end, behind which a link would stand for its target. */
export function ownPath({ paths }: FileSystem, path: string): string {
  const { dir, base, root } = paths.parse(path)
  return paths.format({ dir, base, root })
}
