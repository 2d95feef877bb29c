import { join } from 'node:path'
import { setFlagsFromString } from 'node:v8'
import { enablePrivateCompileCache } from '#rpc/compile-cache'
import { keepMemoryOutOfDumps } from '#rpc/core-dumps'
import { returnMemoryWhenIdle } from '#rpc/idle-memory'

keepMemoryOutOfDumps()
// So little survives a short collection that waking helper threads takes longer than the work. Beside a copy, they also
// wait for a free core, and the key press for them: for up to 40 ms.
setFlagsFromString('--no-parallel-scavenge')
setFlagsFromString('--no-concurrent-array-buffer-sweeping')
// Left to itself V8 answers each few megabytes of received output with a full collection.
setFlagsFromString('--external-memory-accounted-in-global-limit')
enablePrivateCompileCache()
const { UnknownSmokeMode, readLaunch } = await import('./shell/launch.ts')
const { commandLineAnswer, unknownArguments } = await import('./shell/usage.ts')

const answer = commandLineAnswer(process.argv.slice(2))
if (answer !== undefined) {
  console.log(answer)
  process.exit()
}
for (const arg of unknownArguments(process.argv.slice(2))) console.error(`Ignored: ${arg}. See velmarch --help.`)

try {
  // Only the packaged build is bundled to JavaScript.
  const isPackaged = import.meta.filename.endsWith('.js')
  const appRoot = join(import.meta.dirname, '../..')
  const launch = readLaunch({ args: process.argv.slice(2), env: process.env, isPackaged, appRoot })
  const { start } = await import('./shell/start.ts')
  await start(launch)
  returnMemoryWhenIdle()
} catch (error) {
  if (error instanceof UnknownSmokeMode) console.error(error.message)
  else console.error('fatal:', error)
  process.exit(error instanceof UnknownSmokeMode ? 2 : 1)
}
