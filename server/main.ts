/*
 * Carries out the command given as arguments and prints its result or, without arguments, runs the
 * server until a signal closes it. If either fails, only the error's message is printed and the
 * exit code is 1.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { keepMemoryOutOfDumps } from '#rpc/core-dumps'
import { carryOut } from './commands.ts'
import { readConfig, type ServerConfig } from './config.ts'
import { DATABASE_FILE } from './database.ts'
import { startServer } from './server.ts'

keepMemoryOutOfDumps()
try {
  const config = readConfig(process.env)
  const command = process.argv.slice(2)
  if (command.length > 0) console.log(carryOut(config, command))
  else await serve(config)
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}

async function serve(config: ServerConfig): Promise<void> {
  // Must be checked before the server starts, since the database file exists afterwards in either
  // case.
  const isNew = !existsSync(join(config.data, DATABASE_FILE))
  const server = await startServer(config)
  console.log(`Velmarch's account server is listening on ${server.url}. Its public address is ${config.url}`)
  // Somebody may have started it with the wrong folder: to all devices, that is a server that has lost everything.
  console.log(`Its data is in ${config.data}${isNew ? ', a new folder without accounts' : ''}`)
  // With `once`, a second signal of the same kind meets Node's default and ends the process
  // immediately.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void server.close())
}
