import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startContainer, type TestContainer, type TestOptions } from './container.ts'
import { temporaryFolder } from '../system/folder.ts'

/** The application on one computer, for the running test. Each `start` first ends the run before it. */
export function installation(always: TestOptions = {}) {
  // As on a first start, it does not exist yet.
  const dir = join(temporaryFolder(), 'velmarch')
  let running: TestContainer | undefined
  const quit = async () => running?.close()
  onTestFinished(quit)

  async function start(options: TestOptions = {}): Promise<TestContainer> {
    await quit()
    running = await startContainer({ ...always, ...options, dir })
    return running
  }
  return { dir, start, quit }
}
