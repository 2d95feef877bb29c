/*
 * Runs both directions of a JSON-RPC connection over a transport that carries text. Outgoing
 * requests get a numeric id and wait in a table until a response, an abort, a timeout or the end
 * of the connection removes them. Incoming lines are parsed and routed by their shape to a request
 * handler, to subscribers or to the waiting request. Incoming requests have a table of their own,
 * and whoever removes an entry there decides the answer, so a cancelled request is not answered
 * twice. Malformed input goes to a short error log instead of being thrown. Shutting down empties
 * both tables and is final.
 */
import type { z } from 'zod'
import { RpcError, toRpcError, type WireError } from './errors.ts'
import { parseIfLong } from './long-results.ts'
import { type Params, paramsSchema, type Result, resultSchema } from './methods.ts'

const CANCEL_METHOD = '$/cancel'
const PART_METHOD = '$/part'
/**
 * When the log is full, the oldest record makes room for the new one.
 */
const PROTOCOL_ERROR_LOG_SIZE = 20

/** Transmits one JSON text per message. */
export interface LineTransport {
  /** Throws if the text cannot be sent. */
  send(text: string): void
  /**
   * Like onClose, returns a function that removes the callback. The peer calls both functions when
   * it shuts down.
   */
  onMessage(callback: (text: string) => void): () => void
  onClose(callback: (error?: Error) => void): () => void
  close(): void
}

export interface PeerOptions {
  /** "full" also validates the results of the other side. */
  validation?: 'params' | 'full'
  /**
   * Applies to requests that set no timeoutMs of their own. If both are undefined, a request waits
   * without limit.
   */
  requestTimeoutMs?: number
  /**
   * Gets the raw line when the fault lies in a received message. Errors thrown by this callback
   * are swallowed.
   */
  onProtocolError?: (error: Error, line?: string) => void
}

export interface RequestOptions {
  signal?: AbortSignal
  timeoutMs?: number
}

/**
 * The raw line is not part of the record; it goes to onProtocolError alone. The time is in
 * milliseconds since the epoch.
 */
export interface ProtocolErrorRecord {
  at: number
  method?: string
  message: string
  issues?: string
}

export type RequestHandler<Method extends string> = (
  params: Params<Method>,
  call: {
    signal: AbortSignal
    /**
     * Sends the beginning of the result's lists ahead. As one message, a long list would hold up both ends: 40,000 files
     * take 50 to 250 ms, in which no terminal echoes a key.
     */
    sendPart: (lists: Partial<Result<Method>>) => void
  },
) => Result<Method> | void | Promise<Result<Method> | void>

type MessageId = number | string

/**
 * A request of ours that awaits its response. Whoever settles it calls cleanUp first, which stops
 * the timer, removes the abort listener and deletes the entry, so that nothing else can settle it
 * again.
 */
interface Pending {
  method: string
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  cleanUp: () => void
  /** The lists that have arrived in parts. */
  lists?: Record<string, unknown[]>
}

/** One end of a JSON-RPC 2.0 connection. Either side can send requests, responses, notifications and cancellations. */
export class JsonRpcPeer {
  readonly #transport: LineTransport
  readonly #options: PeerOptions
  readonly #unsubscribe: (() => void)[]
  /**
   * Keyed by number, since our own ids are numbers. A response with the id "1" therefore matches
   * nothing.
   */
  readonly #pending = new Map<number, Pending>()
  /** By the id as JSON text, because 7 and "7" are different ids. */
  readonly #inbound = new Map<string, AbortController>()
  readonly #handlers = new Map<string, RequestHandler<string>>()
  /** The arrays are replaced instead of changed, so that a loop over one is not affected. */
  readonly #subscribers = new Map<string, readonly ((params: unknown) => void)[]>()
  readonly #closeListeners = new Set<(error?: Error) => void>()
  readonly #protocolErrors: ProtocolErrorRecord[] = []
  #nextId = 1
  #closed = false

  constructor(transport: LineTransport, options: PeerOptions = {}) {
    this.#transport = transport
    // The given options come last, so they override the default.
    this.#options = { validation: defaultValidation(), ...options }
    this.#unsubscribe = [
      transport.onMessage((line) => this.#receive(line)),
      transport.onClose((error) => {
        const why = error ? `core transport closed: ${error.message}` : 'core transport closed'
        this.#shutDown(new RpcError('INTERNAL', why), error)
      }),
    ]
    // Parts come in as ordinary notifications and are collected in the order of arrival until
    // #settle joins them with the final result.
    this.onNotification(PART_METHOD, ({ id, lists }) => {
      const pending = this.#pending.get(id)
      // The other side may not know yet that the request was cancelled.
      if (!pending) return
      const known = (pending.lists ??= {})
      for (const [name, items] of Object.entries(lists)) (known[name] ??= []).push(...items)
    })
  }

  request<Method extends string>(
    method: Method,
    params: Params<Method>,
    { signal, timeoutMs = this.#options.requestTimeoutMs }: RequestOptions = {},
  ): Promise<Result<Method>> {
    if (this.#closed) return Promise.reject(new RpcError('CANCELLED', 'peer is closed'))
    // Checked before an id is taken, so nothing is sent and the other side needs no cancellation.
    if (signal?.aborted) return Promise.reject(new RpcError('CANCELLED', `${method} cancelled before it was sent`))
    const id = this.#nextId++
    const answer = new Promise<unknown>((resolve, reject) => {
      const cancel = (error: RpcError): void => {
        // Must come before the cancellation is sent: once the entry is gone, neither a late
        // response nor the other trigger, abort or timeout, can cancel a second time.
        cleanUp()
        reject(error)
        this.#sendOrReport({ method: CANCEL_METHOD, params: { id } }, CANCEL_METHOD)
      }
      const onAbort = (): void => cancel(new RpcError('CANCELLED', `${method} cancelled`))
      const onTimeout = (): void =>
        cancel(new RpcError('CANCELLED', `${method} timed out after ${timeoutMs} ms`, { timeoutMs }))
      const timer = timeoutMs === undefined ? undefined : setTimeout(onTimeout, timeoutMs)
      const cleanUp = (): void => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', onAbort)
        this.#pending.delete(id)
      }
      signal?.addEventListener('abort', onAbort, { once: true })
      // Registered before sending, because a transport may deliver the answer while send is still
      // running.
      this.#pending.set(id, { method, resolve, reject, cleanUp })
      try {
        this.#send({ id, method, params })
      } catch (failure) {
        // The message was not sent, so the request is forgotten locally and no cancellation
        // follows.
        cleanUp()
        reject(failure instanceof Error ? failure : toRpcError(failure))
      }
    })
    // The result was validated with the method's schema, unless the options say to trust the other side.
    return answer as Promise<Result<Method>>
  }

  /**
   * Throws synchronously if the peer is closed or the transport refuses the text, whereas request
   * reports the same failures through its promise.
   */
  notify<Method extends string>(method: Method, params: Params<Method>): void {
    if (this.#closed) throw new RpcError('CANCELLED', 'peer is closed')
    this.#send({ method, params })
  }

  onNotification<Method extends string>(method: Method, callback: (params: Params<Method>) => void): () => void {
    const subscriber = callback as (params: unknown) => void
    // Reads the current list at each call, so that removing one subscriber keeps those added in
    // the meantime. A callback subscribed twice to a method is held once, at the end of the list.
    const others = (): ((params: unknown) => void)[] =>
      (this.#subscribers.get(method) ?? []).filter((other) => other !== subscriber)
    this.#subscribers.set(method, [...others(), subscriber])
    return () => this.#subscribers.set(method, others())
  }

  /** A method has one handler. Without `handler`, removes it. */
  setRequestHandler<Method extends string>(method: Method, handler?: NoInfer<RequestHandler<Method>>): void {
    if (handler) this.#handlers.set(method, handler as RequestHandler<string>)
    else this.#handlers.delete(method)
  }

  /**
   * The callback gets the error of the transport as it is, or nothing after a local close. It must
   * be added before the peer closes, because the listeners are called once and then dropped.
   */
  onClose(callback: (error?: Error) => void): () => void {
    this.#closeListeners.add(callback)
    return () => this.#closeListeners.delete(callback)
  }

  /**
   * Returns copies, so a caller cannot change the log.
   */
  recentProtocolErrors(): ProtocolErrorRecord[] {
    return this.#protocolErrors.map((record) => ({ ...record }))
  }

  close(): void {
    if (this.#closed) return
    // Shutting down first detaches the peer from the transport, so closing the transport is not
    // reported back as a lost connection.
    this.#shutDown(new RpcError('CANCELLED', 'peer closed'))
    this.#transport.close()
  }

  #shutDown(reason: RpcError, error?: Error): void {
    if (this.#closed) return
    // Set before any callback runs, so that a callback which sends a request or notification is
    // turned away.
    this.#closed = true
    for (const unsubscribe of this.#unsubscribe) unsubscribe()
    // cleanUp deletes the current entry during the loop, which a Map iterator permits.
    for (const { cleanUp, reject } of this.#pending.values()) {
      cleanUp()
      reject(reason)
    }
    // The table is emptied before the signals fire. A handler that finishes because of its signal
    // then finds its entry gone and does not try to answer over the closed transport.
    const inbound = [...this.#inbound.values()]
    this.#inbound.clear()
    for (const controller of inbound) controller.abort(reason)
    const listeners = [...this.#closeListeners]
    this.#closeListeners.clear()
    for (const listener of listeners) attempt(() => listener(error))
  }

  #receive(line: string): void {
    if (this.#closed) return
    let message: unknown
    try {
      message = JSON.parse(line)
    } catch (failure) {
      this.#report(new RpcError('PARSE_ERROR', `unparseable message: ${toRpcError(failure).message}`), { line })
      // The id cannot be read from broken text, so the reply carries null, as JSON-RPC 2.0
      // requires.
      this.#sendOrReport({ id: null, error: new RpcError('PARSE_ERROR', 'parse error').toWire() })
      return
    }
    // Also refuses batches, as an array does not count as a record here.
    if (!isRecord(message)) return this.#refuse('message is not a JSON object', line)
    const { id, method } = message
    if (typeof method !== 'string') {
      // A message without a method is a response if it has a result or an error, even if the value
      // is null.
      if ('result' in message || 'error' in message) return this.#settle(message, line)
      return this.#refuse('message is neither request, notification nor response', line, id)
    }
    if (message['jsonrpc'] !== '2.0') return this.#refuse('jsonrpc must be "2.0"', line, id)
    // An id of null is treated like a missing one: the message is a notification and gets no
    // reply.
    if (id === undefined || id === null) return this.#notified(method, message['params'], line)
    if (!isMessageId(id)) return this.#refuse('request id must be an integer or string', line)
    // Not awaited, so a slow handler does not hold up later messages, and responses may leave in
    // another order than the requests came in.
    void this.#handle(id, method, message['params'])
  }

  /**
   * Records the error, and replies only if the id is usable. With an id of 1.5, for example, the
   * message is recorded but not answered.
   */
  #refuse(reason: string, line: string, id?: unknown): void {
    const error = new RpcError('INVALID_REQUEST', `invalid message: ${reason}`)
    this.#report(error, { line })
    if (isMessageId(id)) this.#sendOrReport({ id, error: error.toWire() })
  }

  #notified(method: string, params: unknown, line: string): void {
    // Cancellation is handled by the peer itself and does not reach subscribers.
    if (method === CANCEL_METHOD) {
      if (isRecord(params) && isMessageId(params['id'])) return this.#cancelInbound(params['id'])
      return this.#report(new RpcError('RPC_INVALID_PARAMS', `invalid params for ${method}`), { line, method })
    }
    const checked = check(paramsSchema(method), params)
    if ('issues' in checked) {
      const message = `invalid params for notification ${method}`
      return this.#report(new RpcError('RPC_INVALID_PARAMS', message, checked), { line, method })
    }
    for (const subscriber of this.#subscribers.get(method) ?? []) {
      // One failing subscriber is recorded and does not keep the others from being called.
      try {
        subscriber(checked.value)
      } catch (failure) {
        this.#report(failure, { method })
      }
    }
  }

  #cancelInbound(id: MessageId): void {
    const key = JSON.stringify(id)
    const controller = this.#inbound.get(key)
    // The request may have been answered while the cancellation was on its way, so an unknown id
    // is not an error.
    if (!controller) return
    const error = new RpcError('CANCELLED', 'request cancelled by the remote peer')
    // Removed before the abort, so that whatever the handler still returns or throws is discarded.
    // The error sent below is then the one answer.
    this.#inbound.delete(key)
    controller.abort(error)
    this.#sendOrReport({ id, error: error.toWire() })
  }

  async #handle(id: MessageId, method: string, params: unknown): Promise<void> {
    const handler = this.#handlers.get(method)
    const refuse = (error: RpcError): void => this.#sendOrReport({ id, error: error.toWire() }, method)
    // The handler is looked up before the params are checked, so an unknown method is reported as
    // such whatever its params are.
    if (!handler) return refuse(new RpcError('METHOD_NOT_FOUND', `method not found: ${method}`))
    const checked = check(paramsSchema(method), params)
    if ('issues' in checked) return refuse(new RpcError('RPC_INVALID_PARAMS', `invalid params for ${method}`, checked))

    const key = JSON.stringify(id)
    const controller = new AbortController()
    this.#inbound.set(key, controller)
    // True at most once per request, and false after a cancellation or shutdown. The controller is
    // compared as well, so that a request whose id was used again cannot remove the entry of the
    // newer one.
    const isOurs = (): boolean => this.#inbound.get(key) === controller && this.#inbound.delete(key)
    const sendPart = (lists: object): void => this.#send({ method: PART_METHOD, params: { id, lists } })
    try {
      // A handler that returns nothing is answered with an empty object, since a response needs a
      // result.
      const result = (await handler(checked.value, { signal: controller.signal, sendPart })) ?? {}
      if (!isOurs()) return
      try {
        this.#send({ id, result })
      } catch (failure) {
        // Most likely the result is too long. The caller must get an error, or it would wait forever.
        this.#report(failure, { method })
        refuse(toRpcError(failure))
      }
    } catch (failure) {
      // Covers handlers that throw or reject. After a cancellation the error is dropped, because
      // the other side already has its answer.
      if (isOurs()) refuse(toRpcError(failure))
    }
  }

  #settle({ id, result: end, ...message }: Record<string, unknown>, line: string): void {
    const error = isWireError(message['error']) ? RpcError.fromWire(message['error']) : undefined
    if (typeof id !== 'number') {
      const text = `response without a usable id${error ? `: ${error.message}` : ''}`
      return this.#report(new RpcError('INVALID_REQUEST', text), { line })
    }
    const pending = this.#pending.get(id)
    if (!pending) {
      return this.#report(new RpcError('INVALID_REQUEST', `response for unknown request id ${id}`), { line })
    }
    const { method, resolve, reject, cleanUp, lists } = pending
    // Also stops the timer, so a timeout cannot strike while a long result is still being
    // validated.
    cleanUp()
    if (error) return reject(error)
    // The caller must not wait on, even if the error cannot be read.
    if ('error' in message) return reject(new RpcError('INTERNAL', `malformed error response to ${method}`))
    // Object() turns a missing or null result into an empty object, so that joinLists can look up
    // its fields.
    const result = lists ? joinLists(lists, Object(end)) : end
    const schema = this.#options.validation === 'full' ? resultSchema(method) : undefined
    // Without full validation, or for a method without a schema, the result is passed on as
    // received.
    if (!schema) return resolve(result)
    const conclude = (parsed: z.ZodSafeParseResult<unknown>): void => {
      if (parsed.success) return resolve(parsed.data)
      const invalid = new RpcError('INTERNAL', `invalid result for ${method}`, { issues: issuesOf(parsed.error) })
      reject(invalid)
      this.#report(invalid, { line, method })
    }
    // Any other result is processed immediately, which preserves the order of messages.
    const long = parseIfLong(schema, result)
    if (long) long.then(conclude, reject)
    else conclude(schema.safeParse(result))
  }

  #send(message: Record<string, unknown>): void {
    this.#transport.send(JSON.stringify({ jsonrpc: '2.0', ...message }))
  }

  /**
   * For replies and cancellations, where no caller could handle the exception. A failed send ends
   * up in the error log.
   */
  #sendOrReport(message: Record<string, unknown>, method?: string): void {
    try {
      this.#send(message)
    } catch (failure) {
      this.#report(failure, { method })
    }
  }

  #report(failure: unknown, { line, method }: { line?: string; method?: string }): void {
    const error = failure instanceof Error ? failure : toRpcError(failure)
    // Present when the error came from a schema check, which stores its issues in the details.
    const issues = error instanceof RpcError ? error.details?.['issues'] : undefined
    this.#protocolErrors.push({
      at: Date.now(),
      ...(method !== undefined && { method }),
      message: error.message,
      ...(issues !== undefined && { issues: summarizeIssues(issues) }),
    })
    // One record is added per call, so removing one suffices: the 21st pushes out the first.
    if (this.#protocolErrors.length > PROTOCOL_ERROR_LOG_SIZE) this.#protocolErrors.shift()
    attempt(() => this.#options.onProtocolError?.(error, line))
  }
}

function defaultValidation(): 'params' | 'full' {
  // Validates results everywhere except in production, so an unset NODE_ENV also means "full".
  return process.env['NODE_ENV'] === 'production' ? 'params' : 'full'
}

/**
 * Puts the collected parts in front of the list in the final result: parts [a] and [b] with a
 * final [c] give [a, b, c]. The final result must therefore contain each list that was sent ahead,
 * if need be as an empty array. Its other fields stay as they are.
 */
function joinLists(lists: Record<string, unknown[]>, end: Record<string, unknown>): Record<string, unknown> {
  const joined = Object.entries(lists).map(([name, items]) => [name, items.concat(end[name])])
  return { ...end, ...Object.fromEntries(joined) }
}

interface Issue {
  path: string
  message: string
}

/**
 * Returns the parsed value, which callers use instead of the raw one. Without a schema the value
 * passes unchecked.
 */
function check(schema: z.ZodType | undefined, value: unknown): { value: unknown } | { issues: Issue[] } {
  const parsed = schema?.safeParse(value)
  if (!parsed) return { value }
  return parsed.success ? { value: parsed.data } : { issues: issuesOf(parsed.error) }
}

function issuesOf(error: z.ZodError): Issue[] {
  // A path such as ['entries', 3, 'name'] becomes "entries.3.name", and an issue with the whole
  // value has an empty path.
  return error.issues.map(({ path, message }) => ({ path: path.join('.'), message }))
}

/**
 * Keeps a log record short by naming the first three issues. An empty path is shown as "(root)".
 */
function summarizeIssues(issues: unknown): string {
  if (!Array.isArray(issues)) return ''
  return (issues as Issue[])
    .slice(0, 3)
    .map(({ path, message }) => `${path || '(root)'}: ${message}`)
    .join('; ')
}

/** Calls a callback whose errors must not affect the caller. */
function attempt(callback: () => void): void {
  try {
    callback()
  } catch {
    // The remaining callbacks must still be called.
  }
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/**
 * Number.isInteger is false for values that are not numbers, so null, 1.5 and NaN are all refused.
 */
function isMessageId(value: unknown): value is MessageId {
  return Number.isInteger(value) || typeof value === 'string'
}

/**
 * Checks the shape before RpcError.fromWire reads it. The data may be missing, but if present it
 * must be an object.
 */
function isWireError(value: unknown): value is WireError {
  if (!isRecord(value) || typeof value['code'] !== 'number' || typeof value['message'] !== 'string') return false
  return value['data'] === undefined || isRecord(value['data'])
}
