import { enablePrivateCompileCache } from '#rpc/compile-cache'

enablePrivateCompileCache()
const { UnknownSmokeMode, readLaunch } = await import('./shell/launch.ts')

try {
  const launch = readLaunch(process.argv.slice(2), process.env, false)
  const { start } = await import('./shell/start.ts')
  await start(launch)
} catch (error) {
  if (error instanceof UnknownSmokeMode) console.error(error.message)
  else console.error('fatal:', error)
  process.exit(error instanceof UnknownSmokeMode ? 2 : 1)
}
