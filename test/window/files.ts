/*
 * Builds a complete transfer view and a complete file entry, so a test names just the fields it
 * cares about. The given changes are spread last and override the defaults.
 */
import type { XferView } from '#contract/ipc/views/transfers'
import type { FsEntry } from '#core-model/files/fs-entry'

/** An upload of one file that has just started. */
export const transferView = (changes: Partial<XferView> = {}): XferView => ({
  xferId: 'x1',
  src: { target: { kind: 'local' }, paths: ['/home/ann/notes.txt'] },
  dst: { target: { kind: 'sftp', sftpId: 's1' }, dir: '/srv' },
  status: 'running',
  bytesDone: 0,
  totalBytes: 100,
  filesDone: 0,
  totalFiles: 1,
  currentPath: '',
  rateBps: 0,
  etaMs: null,
  skipped: 0,
  startedAt: 1,
  ...changes,
})

/**
 * The name is what follows the last slash: "/srv/a.txt" gives "a.txt".
 */
export const fileEntry = (path: string, changes: Partial<FsEntry> = {}): FsEntry => ({
  path,
  name: path.slice(path.lastIndexOf('/') + 1),
  type: 'file',
  size: 10,
  mode: 0o100644,
  mtime: 1_700_000_000_000,
  hidden: false,
  ...changes,
})
