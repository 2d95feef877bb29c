import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { MINUTE_MS } from '#core-model/expiry'
import { createSodiumProvider } from '#crypto/sodium'
import { Heads } from './chain/heads.ts'
import type { ServerConfig } from './config.ts'
import { Database } from './database.ts'
import { BrowserFlows } from './flows/browser-flows.ts'
import type { ServerContext } from './handler.ts'
import { createHttp } from './http.ts'
import { Limits } from './limits.ts'
import { Live } from './live/live.ts'
import { acceptSockets } from './live/sockets.ts'
import { MailedCodes } from './mail/codes.ts'
import { Mailer } from './mail/mailer.ts'
import { ServerSecrets } from './secrets.ts'
import { startSweeps } from './sweep.ts'
import { noteStart } from './sync/losses.ts'
import { Tickets } from './tickets.ts'

/** A client uses it at once. */
const SOCKET_TICKET_MS = 30_000
/** A person types their password before it is used. */
const SIGN_IN_TICKET_MS = 10 * MINUTE_MS

export interface AccountServer {
  /** On this machine. */
  url: string
  /** What is dated is swept now, instead of within the hour. */
  sweep(): void
  close(): Promise<void>
}

/** Serves until it is closed. Whoever gives a clock can move it. */
export async function startServer(config: ServerConfig, now: () => number = Date.now): Promise<AccountServer> {
  mkdirSync(config.data, { recursive: true, mode: 0o700 })
  const secrets = new ServerSecrets(config.data)
  const database = new Database(join(config.data, 'velmarch.db'))
  const limits = new Limits(config.limits, now)
  const context: ServerContext = {
    config,
    now,
    database,
    secrets,
    crypto: await createSodiumProvider(),
    limits,
    live: new Live(),
    heads: new Heads(database),
    socketTickets: new Tickets(SOCKET_TICKET_MS, now),
    passkeyTickets: new Tickets(SIGN_IN_TICKET_MS, now),
    signOnTickets: new Tickets(SIGN_IN_TICKET_MS, now),
    flows: new BrowserFlows(config, now),
    mailer: new Mailer(config, limits),
    mailedCodes: new MailedCodes(now),
  }
  noteStart(context)
  const http = createHttp(context)
  const relay = acceptSockets(context, http.server)
  const sweeps = startSweeps(context, [() => relay.sweep()])
  const close = async () => {
    sweeps.stop()
    // An open socket would hold up the end.
    await context.live.close()
    await http.close()
    database.close()
  }
  try {
    // A proxy with a certificate stands before it.
    const url = await http.listen({ host: '127.0.0.1', port: config.port })
    return { url, sweep: sweeps.run, close }
  } catch (error) {
    await close()
    throw error
  }
}
