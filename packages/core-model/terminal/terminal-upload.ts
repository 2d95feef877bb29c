import type { SessionProtocol } from '../connect/session-request.ts'
import { shellWord } from '../text/shell-quoting.ts'

/** A window asks for confirmation before it uploads this many files or bytes. */
const TERMINAL_UPLOAD_CONFIRM_FILES = 10
/** The shell gets one path for each file. */
export const TERMINAL_UPLOAD_MAX_FILES = 1000
export const TERMINAL_UPLOAD_CONFIRM_BYTES = 104_857_600
/** The largest clipboard item that can be pasted as a file. */
export const TERMINAL_PASTE_MAX_BYTES = 67_108_864

export type TerminalUploadPlan =
  | { kind: 'refuse'; reason: 'empty' | 'telnet' | 'serial' | 'tooMany' }
  | { kind: 'local' }
  | { kind: 'upload'; confirm?: { reason: 'many' | 'large'; files: number; bytes: number } }

/** Decides what happens to files that are dropped on a terminal. */
export function planTerminalUpload(
  protocol: SessionProtocol,
  files: readonly { name?: string; size?: number }[],
): TerminalUploadPlan {
  if (files.length === 0) return { kind: 'refuse', reason: 'empty' }
  if (protocol === 'telnet' || protocol === 'serial') return { kind: 'refuse', reason: protocol }
  if (files.length > TERMINAL_UPLOAD_MAX_FILES) return { kind: 'refuse', reason: 'tooMany' }
  if (protocol === 'local') return { kind: 'local' }
  const bytes = files.reduce((sum, { size = 0 }) => sum + size, 0)
  const isMany = files.length >= TERMINAL_UPLOAD_CONFIRM_FILES
  if (!isMany && bytes < TERMINAL_UPLOAD_CONFIRM_BYTES) return { kind: 'upload' }
  return { kind: 'upload', confirm: { reason: isMany ? 'many' : 'large', files: files.length, bytes } }
}

/** The file name for a clipboard item. */
export function terminalUploadName(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!
  const plain = last.replace(/\p{Cc}/gu, '_').trim()
  return /^\.{0,2}$/.test(plain) ? 'file' : plain
}

/**
 * Each file keeps its name: the second one with the same name goes into the folder "2", and so on. `counts` has the
 * names that were already used in this folder.
 */
export function terminalUploadTargets(
  dir: string,
  names: readonly string[],
  counts = new Map<string, number>(),
): { dir: string; path: string }[] {
  return names.map((name) => {
    const count = (counts.get(name) ?? 0) + 1
    counts.set(name, count)
    const folder = count === 1 ? dir : `${dir}/${count}`
    return { dir: folder, path: `${folder}/${name}` }
  })
}

/** Without a line break, so that the person can continue the command. */
export function terminalInsertText(paths: readonly string[]): string {
  return paths.map((path) => `${shellWord(path)} `).join('')
}
