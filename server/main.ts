import { keepMemoryOutOfDumps } from '#rpc/core-dumps'
import { readConfig } from './config.ts'
import { startServer } from './server.ts'

keepMemoryOutOfDumps()
try {
  const config = readConfig(process.env)
  const server = await startServer(config)
  console.log(`Velmarch's account server listens on ${server.url}, as ${config.url}`)
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void server.close())
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
