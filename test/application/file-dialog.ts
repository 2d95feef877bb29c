import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { DIALOG_PROGRAM } from '../../app/desktop/system/dialogs.ts'

/** For applications that this test starts from now on, the system's file dialog answers with the path last chosen. */
export function standInFileDialog(folder: string): { choose: (path: string) => void } {
  const programs = join(folder, 'dialog')
  const answer = join(programs, 'answer')
  mkdirSync(programs)
  writeFileSync(join(programs, DIALOG_PROGRAM), `#!/bin/sh\nexec cat "${answer}"\n`, { mode: 0o755 })
  const { PATH } = process.env
  process.env['PATH'] = `${programs}:${PATH}`
  onTestFinished(() => void (process.env['PATH'] = PATH))
  return { choose: (path) => writeFileSync(answer, path) }
}
