import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startContainer, type TestContainer, type TestOptions } from './container.ts'
import { temporaryFolder } from '../system/folder.ts'

/** The application on one computer. Each `start` first ends the previous run. Closed after the test. */
export function installation(always: TestOptions = {}) {
  // Does not exist yet, like before a real first start.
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
