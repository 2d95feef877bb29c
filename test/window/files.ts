import type { XferView } from '#contract/ipc/views/transfers'

/** An upload of one file that has just begun. */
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
