import { existsSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, delimiter, join } from 'node:path'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { cliRunDir } from '#cli/bridge/endpoint-file'
import { type CliServer, createCliServer } from '#cli/bridge/server'
import type { Launch } from '../shell/launch.ts'
import type { CliBridge } from './bridge.ts'

const logger = createLogger('cli')

export interface CliLinkStatus {
  /** Null while no command can reach the application. */
  endpoint: string | null
  /** The path of the program. */
  command: string | null
  /** Whether its name is enough to run it: the package puts it on PATH, and brings its Node.js. */
  isInstalled: boolean
  /** Why it did not start. */
  error: string | null
}

/** A test run or a self-check does not serve the command line, unless it has a folder of its own for that. */
export function cliDirFor({ env, isTestMode, smokeMode }: Launch): string | undefined {
  if ((isTestMode || smokeMode !== 'off') && !env['VELMARCH_CLI_DIR']) return undefined
  return cliRunDir({ platform: process.platform, env, home: homedir() })
}

/** The server for the command line. It outlives profiles, and passes requests to the bridge of the open one. */
export class CliLink {
  readonly #command: string
  readonly #node: string
  readonly #server: CliServer | undefined
  #error: string | null = null

  /** Without a folder the server stays off. */
  constructor(dir: string | undefined, resources: string, bridge: () => CliBridge) {
    this.#command = join(resources, 'cli', process.platform === 'win32' ? 'velmarch-cli.cmd' : 'velmarch-cli')
    this.#node = join(resources, '../bin/node')
    this.#server =
      dir === undefined
        ? undefined
        : createCliServer({
            dir,
            auth: async (token) => bridge().auth(token),
            get handlers() {
              return bridge().handlers
            },
            onError: (op, error) => logger.warn('a command line request failed', { op, error: error.message }),
          })
  }

  /** A failure does not stop the application. */
  async start(): Promise<void> {
    await this.#server?.listen().catch((error: unknown) => {
      this.#error = messageOf(error)
      logger.warn('the command line link did not start', { error: this.#error })
    })
  }

  status(): CliLinkStatus {
    const command = existsSync(this.#command) ? this.#command : null
    const isInstalled = command !== null && existsSync(this.#node) && isOnPath(command)
    return { endpoint: this.#server?.endpoint ?? null, command, isInstalled, error: this.#error }
  }

  async close(): Promise<void> {
    await this.#server?.close()
  }
}

function isOnPath(command: string): boolean {
  const folders = (process.env['PATH'] ?? '').split(delimiter).filter(Boolean)
  const found = folders.map((folder) => join(folder, basename(command))).find((file) => existsSync(file))
  return found !== undefined && realpathSync(found) === realpathSync(command)
}
