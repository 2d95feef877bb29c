import { type ClientPresence, WsMessage } from '#contract/api/realtime'
import { API_PREFIX } from '#contract/api/route'
import { createApiClient } from '../client/api-client.ts'
import { httpStatus, toVelmarchError } from '../client/errors.ts'
import type { Fetch } from '../client/server-fetch.ts'
import { readForeignMessage } from '#core-model/foreign-json'

/** The credential for opening a WebSocket: a one-time ticket, or the session token on a server without tickets. */
export type WsAuth = { ticket: string } | { token: string }

export interface RealtimeConnection {
  /** Closes the connection without calling `onClose`. */
  close(): void
  /** Returns false if the socket was not open. */
  send(message: ClientPresence): boolean
}

export interface RealtimeEvents {
  onOpen(): void
  onMessage(message: WsMessage): void
  onClose(code?: number): void
}

/** Opens one connection. */
export type RealtimeConnector = (events: RealtimeEvents) => RealtimeConnection

const NORMAL_CLOSURE = 1000

export async function wsTicket(serverUrl: string, token: string, fetch?: Fetch): Promise<WsAuth> {
  const api = createApiClient({ baseUrl: serverUrl, getToken: () => token, fetch })
  try {
    const { ticket } = await api['ws.ticket']({ body: {} })
    return { ticket }
  } catch (error) {
    if (httpStatus(toVelmarchError(error)) === 404) return { token }
    throw error
  }
}

export function setWsAuth(url: URL, auth: WsAuth): void {
  for (const [name, value] of Object.entries(auth)) url.searchParams.set(name, value)
}

export function realtimeUrl(serverUrl: string, auth: WsAuth): string {
  const url = new URL(`${API_PREFIX}/ws`, serverUrl)
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:'
  setWsAuth(url, auth)
  return url.href
}

/** Requests a ticket for each connection. If that fails, the connection closes immediately. */
export function webSocketConnect(
  serverUrl: string,
  authorize: () => Promise<WsAuth | undefined>,
  Socket: typeof WebSocket = WebSocket,
): RealtimeConnector {
  return (events) => {
    let socket: WebSocket | undefined
    let isClosed = false
    const closed = (code?: number) => {
      if (isClosed) return
      isClosed = true
      events.onClose(code)
    }

    const open = (auth: WsAuth | undefined) => {
      if (isClosed) return
      if (!auth) return closed()
      socket = new Socket(realtimeUrl(serverUrl, auth))
      socket.addEventListener('open', () => isClosed || events.onOpen())
      socket.addEventListener('message', ({ data }) => {
        const message = isClosed || typeof data !== 'string' ? undefined : readForeignMessage(WsMessage, data)
        if (message) events.onMessage(message)
      })
      // "error" is always followed by "close".
      socket.addEventListener('close', ({ code }) => closed(code))
    }
    // Without a ticket, the connection counts as closed, so that the next attempt waits for the usual delay.
    authorize().then(open, () => open(undefined))

    return {
      close() {
        if (isClosed) return
        isClosed = true
        socket?.close(NORMAL_CLOSURE)
      },
      send(message) {
        if (isClosed || socket?.readyState !== Socket.OPEN) return false
        socket.send(JSON.stringify(message))
        return true
      },
    }
  }
}

/** Keeps a connection open. After a loss it reconnects, with a delay that doubles each time. */
export class RealtimeListener {
  readonly #connect: RealtimeConnector
  readonly #events: RealtimeEvents
  readonly #backoff: { minBackoffMs: number; maxBackoffMs: number }
  #connection: RealtimeConnection | undefined
  #isRunning = false
  #timer: NodeJS.Timeout | undefined
  #waitMs: number

  constructor(
    connect: RealtimeConnector,
    events: RealtimeEvents,
    backoff: { minBackoffMs: number; maxBackoffMs: number },
  ) {
    this.#connect = connect
    this.#events = events
    this.#backoff = backoff
    this.#waitMs = backoff.minBackoffMs
  }

  start(): void {
    if (this.#isRunning) return
    this.#isRunning = true
    this.#open()
  }

  stop(): void {
    this.#isRunning = false
    clearTimeout(this.#timer)
    const connection = this.#connection
    this.#connection = undefined
    connection?.close()
  }

  send(message: ClientPresence): boolean {
    return this.#connection?.send(message) ?? false
  }

  #open(): void {
    // A closed connection emits no events, so all events come from the current one.
    this.#connection = this.#connect({
      onOpen: () => {
        this.#waitMs = this.#backoff.minBackoffMs
        this.#events.onOpen()
      },
      onMessage: (message) => this.#events.onMessage(message),
      onClose: (code) => {
        this.#connection = undefined
        this.#events.onClose(code)
        this.#openLater()
      },
    })
  }

  #openLater(): void {
    if (!this.#isRunning) return
    this.#timer = setTimeout(() => this.#open(), this.#waitMs)
    this.#timer.unref()
    this.#waitMs = Math.min(this.#waitMs * 2, this.#backoff.maxBackoffMs)
  }
}
