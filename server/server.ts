import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf } from '#core-model/errors'
import { MINUTE_MS } from '#core-model/expiry'
import { createSodiumProvider } from '#crypto/sodium'
import { Heads } from './chain/heads.ts'
import type { ServerConfig } from './config.ts'
import { Database, DATABASE_FILE } from './database.ts'
import { BrowserFlows } from './flows/browser-flows.ts'
import type { ServerContext } from './handler.ts'
import { createHttp } from './http.ts'
import { KnownNetworks } from './known-networks.ts'
import { LastSeen } from './last-seen.ts'
import { Limits } from './limits.ts'
import { OpenSockets } from './live/live.ts'
import { acceptSockets } from './live/sockets.ts'
import { MailedCodes } from './mail/codes.ts'
import { Mailer } from './mail/mailer.ts'
import { ServerSecrets } from './secrets.ts'
import { settledTime } from './settled-time.ts'
import { startSweeps } from './sweep.ts'
import { noteStart } from './sync/losses.ts'
import { Tickets } from './tickets.ts'

/** The client uses it immediately. */
const SOCKET_TICKET_MS = 30_000
/** Long enough for the person to type their password. */
const SIGN_IN_TICKET_MS = 10 * MINUTE_MS

export interface AccountServer {
  /** The loopback address that the server listens on. */
  url: string
  /** Runs the hourly cleanup now. */
  sweep(): void
  close(): Promise<void>
}

/** Starts the server, which runs until `close`. Tests pass a clock that they control. */
export async function startServer(config: ServerConfig, now: () => number = Date.now): Promise<AccountServer> {
  mkdirSync(config.data, { recursive: true, mode: 0o700 })
  const secrets = new ServerSecrets(config.data)
  const database = new Database(join(config.data, DATABASE_FILE))
  const limits = new Limits(config.limits, now)
  const context: ServerContext = {
    config,
    now,
    settledNow: () => settledTime(database, now()),
    database,
    secrets,
    crypto: await createSodiumProvider(),
    limits,
    lastSeen: new LastSeen(database),
    knownNetworks: new KnownNetworks(),
    live: new OpenSockets(),
    heads: new Heads(database),
    socketTickets: new Tickets(SOCKET_TICKET_MS, now),
    passkeyTickets: new Tickets(SIGN_IN_TICKET_MS, now),
    signOnTickets: new Tickets(SIGN_IN_TICKET_MS, now),
    flows: new BrowserFlows(config, limits, now),
    mailer: new Mailer(config, limits),
    mailedCodes: new MailedCodes(now),
  }
  noteStart(context)
  const http = createHttp(context)
  const relay = acceptSockets(context, http.server)
  const sweeps = startSweeps(context, [() => relay.sweep()])
  const close = async () => {
    sweeps.stop()
    // An open socket would keep the HTTP server from closing.
    await context.live.close()
    await http.close()
    await context.flows.samlAnswers.close()
    context.lastSeen.close()
    database.close()
  }
  try {
    // A reverse proxy in front of it provides TLS.
    const url = await http.listen({ host: '127.0.0.1', port: config.port })
    return { url, sweep: sweeps.run, close }
  } catch (error) {
    await close()
    throw new Error(`${messageOf(error)}. To use another port, set VELMARCH_SERVER_PORT.`, { cause: error })
  }
}
