/*
 * Runs env in a local shell of a test container and compares what reaches it with the variables
 * set on this process beforehand. The shell inherits its environment from the core, so the result
 * shows what userEnvironment kept and dropped.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { setEnvironment } from '../../../test/desktop/environment.ts'
import { containerForTest } from '../../../test/main/container.ts'

test('a local shell has the environment of the user, without variables from npm or this run', async () => {
  // Stays whole, even with its own node_modules/.bin, because only folders up to the last
  // node-gyp-bin may be removed.
  const users = '/usr/bin:/bin:/home/ann/node_modules/.bin'
  const restore = setEnvironment({
    PATH: `/app/node_modules/.bin:/node_modules/.bin:/npm/lib/node-gyp-bin:${users}`,
    npm_execpath: '/npm/cli.js',
    INIT_CWD: '/app',
    VELMARCH_TEST_SECRET_PASSPHRASE: 'secret',
    VELMARCH_TOKEN: 'hers',
  })
  onTestFinished(restore)
  const { invoke, send, until, dir } = await containerForTest()
  const { sessionId } = await invoke('session.open', openRequest({ local: { shell: '/bin/sh', cwd: dir } }))
  await until('session.state', ({ state }) => state === 'ready')
  // The rename makes the file env appear only once it is complete, so the read below never gets
  // half of it.
  await send('session.write', { sessionIds: [sessionId], data: 'env >part && mv part env\r' })
  await eventually(() => existsSync(join(dir, 'env')))
  const telling = readFileSync(join(dir, 'env'), 'utf8').match(/^(?:PATH=|npm_|INIT_CWD|VELMARCH_).*/gm)
  expect(telling?.sort()).toEqual([`PATH=${users}`, 'VELMARCH_TOKEN=hers'])
})
