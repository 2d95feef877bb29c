import { unlessMissing } from '#core-model/errors'
import type { Params } from '#rpc/methods'
import { type Changes, type Facts, fileError, type FileSystem, PERMISSION_BITS, typeOf } from './file-system.ts'
import { ownPath, type Visitor, walker } from './walk.ts'

// Operations on an entry and, if requested, everything below it. Each returns the number of entries that it changed.

const OWNER_MAY_LIST = 0o500

export async function remove(
  files: FileSystem,
  request: Pick<Params<'fs.remove'>, 'path' | 'recursive'>,
  signal: AbortSignal,
  onRemoved: (removed: number) => void,
): Promise<number> {
  const root = ownPath(files, request.path)
  // These cannot be removed, but the error would only come after their content had been deleted.
  if (['', '.', '..'].includes(files.paths.basename(root))) throw fileError('SFTP_FAILURE', root, 'Cannot be removed')
  let removed = 0
  const leave = async (path: string, facts: Facts): Promise<void> => {
    await (typeOf(facts) === 'dir' ? files.rmdir(path) : files.unlink(path))
    onRemoved(++removed)
  }
  const facts = await files.lstat(root)
  if (request.recursive && typeOf(facts) === 'dir') {
    const removedThere = await files.folders?.remove(root, signal, onRemoved)
    if (removedThere !== undefined) return removedThere
  }
  // Others may delete some of it meanwhile.
  const leaveFound: Visitor['leave'] = (path, found) => unlessMissing(leave(path, found))
  await (request.recursive ? walker(files, signal)(root, facts, { leave: leaveFound }) : leave(root, facts))
  return removed
}

export async function chmod(files: FileSystem, request: Params<'fs.chmod'>, signal: AbortSignal): Promise<number> {
  const { mode, mask = PERMISSION_BITS, only } = request
  if (only && typeOf(await files.lstat(ownPath(files, request.path))) === 'symlink') return 0
  const modeOf = (facts: Facts): number => ((facts.mode & ~mask) | (mode & mask)) & PERMISSION_BITS
  let changed = 0
  const change = async (path: string, facts: Facts): Promise<void> => {
    if (only && typeOf(facts) !== (only === 'dirs' ? 'dir' : 'file')) return
    await changeFound(files, request, path, { mode: modeOf(facts) })
    changed++
  }
  // A mode that allows listing the folder is set before that, any other mode afterwards.
  const opens = (facts: Facts): boolean => (modeOf(facts) & OWNER_MAY_LIST) === OWNER_MAY_LIST
  const visitor: Visitor = {
    enter: (path, facts) => (opens(facts) ? change(path, facts) : undefined),
    leave: (path, facts) => (opens(facts) ? undefined : change(path, facts)),
  }
  await changeAll(files, request, visitor, signal)
  return changed
}

export async function chown(files: FileSystem, request: Params<'fs.chown'>, signal: AbortSignal): Promise<number> {
  if (request.uid === undefined && request.gid === undefined) return 0
  let changed = 0
  const leave = async (path: string, facts: Facts): Promise<void> => {
    const [uid, gid] = [request.uid ?? facts.uid, request.gid ?? facts.gid]
    if (uid === undefined || gid === undefined) throw fileError('SFTP_FAILURE', path, 'There are no owners here')
    await changeFound(files, request, path, { uid, gid })
    changed++
  }
  const changedBelow = request.recursive ? await files.folders?.changeOwner(request.path, request, signal) : undefined
  const recursive = request.recursive && changedBelow === undefined
  await changeAll(files, { path: request.path, recursive }, { leave }, signal)
  return changed + (changedBelow ?? 0)
}

/** Only the path that the request names may be a link. */
function changeFound(files: FileSystem, request: { path: string }, path: string, changes: Changes): Promise<void> {
  return path === request.path ? files.change(path, changes) : files.changeItself(path, changes)
}

/** A link that the request names stands for its target. Links below it are skipped, as they may lead anywhere. */
async function changeAll(
  files: FileSystem,
  { path: root, recursive }: { path: string; recursive?: boolean },
  { enter, leave }: Visitor,
  signal: AbortSignal,
): Promise<void> {
  const facts = await files.stat(root)
  if (!recursive) {
    await enter?.(root, facts)
    return leave?.(root, facts)
  }
  const unlessLink = (act: Visitor['enter']): Visitor['enter'] =>
    act && ((path, facts) => (typeOf(facts) === 'symlink' ? undefined : act(path, facts)))
  return walker(files, signal)(root, facts, { enter: unlessLink(enter), leave: unlessLink(leave) })
}
