import { createRequire } from 'node:module'
import type { Duplex } from 'node:stream'
import type { AnyAuthMethod, BaseAgent as Ssh2Agent, Client as Ssh2Client, ClientChannel } from 'ssh2'
import { RpcError, type RpcErrorKind } from '#rpc/errors'
import type { Endpoint } from '#rpc/types'
import { tunnelError, withWords } from '../connect-errors.ts'
import { isCertificateType, readCertificate } from './certificate.ts'
import { serverGroup } from './server-group.ts'
import { sshString } from './wire.ts'

// The only file that loads the library or uses its internal names, which is why package.json pins an exact version. The
// library lacks certificates and external signers, and assumes that every server is OpenSSH.

/** All internal members of ssh2 that we use. A test asks each of these objects for them. */
export interface Inner {
  client: InnerClient
  channel: InnerChannel
  modules: Modules
}

/** A key that can sign, wherever it is: in a file, in an agent or on a device, with or without a certificate. */
export interface Identity {
  /** The public key or certificate that is sent to the server. */
  readonly blob: Buffer
  readonly comment: string
  /** Identifies the key in progress reports. */
  readonly keyRef: string
  /** Returns the whole signature, algorithm and value. `algorithm` only matters for RSA keys. */
  sign(data: Buffer, algorithm: string): Promise<Buffer>
}

interface Negotiated {
  kex: string
  serverHostKey: string
  cs: { cipher: string; mac: string }
}

export interface Prompt {
  prompt: string
  echo: boolean
}

interface Protocol {
  /** Undefined until both sides have agreed on algorithms. */
  _kex: { sessionID: Buffer; negotiated: Negotiated; parse(message: Buffer): unknown }
  /** Undefined until the server has identified itself. */
  _remoteIdentRaw: Buffer
  _debug?: (message: string) => void
  _authsQueue: string[]
  _packetRW: {
    write: { allocStart: number; alloc(length: number): Buffer; finalize(packet: Buffer): Buffer }
  }
  _handlers: {
    CHANNEL_CLOSE: (protocol: Protocol, channel: number) => void
    CHANNEL_OPEN: (...message: never) => void
    CHANNEL_REQUEST: (...message: never) => void
    DISCONNECT: (protocol: Protocol, reason: number, description: string) => void
    EXT_INFO: (protocol: Protocol, extensions: { name: string; algs?: string[] }[]) => void
    GLOBAL_REQUEST: (...message: never) => void
    REQUEST_FAILURE: (protocol: Protocol) => void
    USERAUTH_FAILURE: (protocol: Protocol, methods: string[], partial: boolean) => void
    USERAUTH_PASSWD_CHANGEREQ: (protocol: Protocol, prompt: string) => void
    USERAUTH_INFO_REQUEST: (protocol: Protocol, name: string, instruction: string, prompts?: Prompt[]) => void
  }
  authInfoRes(answers: string[]): void
  authPassword(username: string, password: string, newPassword?: string): void
  channelWindowAdjust(channel: number, bytes: number): void
  session(channel: number, window: number, packetSize: number): void
  env(channel: number, name: string, value: string, wantReply: boolean): void
  exec(channel: number, command: string, wantReply: boolean): void
  openssh_agentForward(channel: number, wantReply: boolean): void
  pty(
    channel: number,
    rows: number,
    cols: number,
    height: number,
    width: number,
    term: string,
    modes: Buffer | null,
    wantReply: boolean,
  ): void
  shell(channel: number, wantReply: boolean): void
  signal(channel: number, signal: string): void
  subsystem(channel: number, name: string, wantReply: boolean): void
}

export interface ClientConfig {
  sock: Duplex
  username: string
  ident: string | undefined
  readyTimeout: number
  keepaliveInterval: number
  keepaliveCountMax: number
  algorithms: Record<keyof typeof ALGORITHMS, string[]>
  authHandler: (methods: unknown, partial: unknown, next: (step: AnyAuthMethod | false) => void) => void
  debug: (message: string) => void
  /** Returns the decision, or undefined and calls `done` later. */
  hostVerifier: (blob: Buffer, done: (isAccepted: boolean) => void) => boolean | undefined
}

export interface Client extends Omit<Ssh2Client, 'connect'>, InnerClient {
  connect(config: ClientConfig): void
}

interface InnerClient {
  _protocol: Protocol
  _sock: Duplex & { remoteAddress?: string; bytesWritten?: number }
  _resetKA: () => void
  _agent?: { getStream(done: (error: Error | null, stream?: Duplex) => void): void }
  _agentFwdEnabled: boolean
  _chanMgr: {
    /** A channel that is still being opened has no `outgoing` yet. */
    _channels: Record<number, Partial<Pick<InnerChannel, 'outgoing' | 'subtype'>>>
    add(opened: (error?: Error, channel?: Channel) => void): number
    /** A channel that is still being opened is a function. */
    get(number: number): Channel | ((...args: never) => void) | undefined
  }
}

export type Channel = ClientChannel & InnerChannel

interface InnerChannel {
  subtype: ClientChannel['subtype']
  outgoing: { id: number; state: 'open' | 'eof' | 'closing' | 'closed' }
  /** `window`: how many bytes the server may still send. */
  incoming: { window: number }
  /** Also set if the exit came before anybody listened. The code is null after a signal. */
  _exit: { code?: number | null; signal?: string }
  _callbacks: ((failed: boolean | Error) => void)[]
  /** The rest of a write that waits for the server's window. */
  _chunk: unknown
}

/** What a session channel can run. */
export type Program =
  | { kind: 'command'; command: string }
  | { kind: 'subsystem'; name: string }
  | { kind: 'shell'; termType: string; cols: number; rows: number; modes: Buffer | null; env: Record<string, string> }

/** The answers to a round's prompts, or a login by password that takes the place of the whole dialogue. */
export type RoundAnswer = string[] | { username: string; password: string }

/** Messages of the server during a login that the library would otherwise handle itself. */
export interface LoginEvents {
  onSignatureAlgorithms(algorithms: string[]): void
  onRefused(methods: string[], isPartial: boolean): void
  /** Also called for rounds without prompts, which the library does not report. */
  onRound(name: string, instruction: string, prompts: Prompt[], answer: (answer: RoundAnswer) => void): void
  onPasswordExpired(prompt: string, change: (username: string, old: string, next: string) => void): void
}

const [UNIMPLEMENTED, KEXINIT, USERAUTH_REQUEST] = [3, 20, 50] as const

/** By their paths in the library. */
interface Modules {
  Channel: { MAX_WINDOW: number; PACKET_SIZE: number; WINDOW_THRESHOLD: number }
  'protocol/Protocol': {
    prototype: { authPK: (this: Protocol, username: string, key: unknown, ...rest: unknown[]) => void }
  }
  'protocol/constants': {
    DEFAULT_KEX: string[]
    SUPPORTED_KEX: string[]
    DEFAULT_CIPHER: string[]
    SUPPORTED_CIPHER: string[]
    DEFAULT_MAC: string[]
    SUPPORTED_MAC: string[]
    DEFAULT_COMPRESSION: string[]
    SUPPORTED_COMPRESSION: string[]
    DEFAULT_SERVER_HOST_KEY: string[]
    SUPPORTED_SERVER_HOST_KEY: string[]
  }
  /** What a handler returns tells the library where in the received bytes to go on. */
  'protocol/handlers': Record<typeof UNIMPLEMENTED | typeof KEXINIT, (protocol: Protocol, message: Buffer) => unknown>
  'protocol/keyParser': {
    parseKey: (data: unknown, passphrase?: string) => unknown
    parseDERKey: (data: Buffer, type: string) => unknown
  }
  'protocol/utils': { sendPacket: (protocol: Protocol, packet: Buffer) => void }
}

const require = createRequire(import.meta.url)
const load = <Path extends keyof Modules>(path: Path) => require(`ssh2/lib/${path}.js`) as Modules[Path]

/** Wraps an identity in the shape of the library's own parsed keys. */
class OfferedKey {
  readonly identity: Identity
  /** The algorithm under which the key is offered. */
  readonly type: string

  constructor(identity: Identity, type: string) {
    this.identity = identity
    this.type = type
  }

  getPublicSSH(): Buffer {
    return this.identity.blob
  }

  isPrivateKey(): boolean {
    return false
  }
}

// Other modules of the library copy both functions when they load, so they are replaced first.
const keyParser = load('protocol/keyParser')
const { parseKey, parseDERKey } = keyParser
keyParser.parseKey = (data, passphrase) => (data instanceof OfferedKey ? data : parseKey(data, passphrase))
keyParser.parseDERKey = (data, type) => {
  if (!isCertificateType(type)) return parseDERKey(data, type)
  const { publicKey, keyType } = readCertificate(Buffer.concat([sshString(type), data]))
  return parseDERKey(publicKey.subarray(sshString(keyType).length), keyType)
}

const constants = load('protocol/constants')
/** RSA certificates are missing: the library would refuse them before the host key can be checked. */
const HOST_CERTIFICATES = ['ssh-ed25519', 'ecdsa-sha2-nistp256', 'ecdsa-sha2-nistp384', 'ecdsa-sha2-nistp521'].map(
  (type) => `${type}-cert-v01@openssh.com`,
)
constants.SUPPORTED_SERVER_HOST_KEY.push(...HOST_CERTIFICATES)

const { sendPacket } = load('protocol/utils')
// The module for key exchanges copies this function when it loads.
const crypto = require('node:crypto') as { createDiffieHellman: unknown }
const { createDiffieHellman } = crypto
crypto.createDiffieHellman = serverGroup
const { prototype } = load('protocol/Protocol')
crypto.createDiffieHellman = createDiffieHellman
type Sign = (data: Buffer, done: (signature: Buffer) => void) => void
// Every key is an `OfferedKey`, so the library's own implementation is not needed.
prototype.authPK = function (username, key, ...rest) {
  const { identity, type: algorithm } = key as OfferedKey
  const sign = rest.find((value): value is Sign => typeof value === 'function')
  const head = Buffer.concat([
    Buffer.of(USERAUTH_REQUEST),
    ...[username, 'ssh-connection', 'publickey'].map(sshString),
    Buffer.of(sign ? 1 : 0),
    sshString(algorithm),
    sshString(identity.blob),
  ])
  const send = (packet: Buffer): void => {
    const { write } = this._packetRW
    const allocated = write.alloc(packet.length)
    allocated.set(packet, write.allocStart)
    this._authsQueue.push('publickey')
    sendPacket(this, write.finalize(allocated))
  }
  if (!sign) return send(head)
  const data = Buffer.concat([sshString(this._kex.sessionID), head])
  sign(data, (signature) => send(Buffer.concat([head, sshString(signature)])))
}

// A server without keepalives or remote forwards answers "unimplemented". The library ignores that: it would wait
// forever, and match each later reply to the wrong request.
const messageHandlers = load('protocol/handlers')
messageHandlers[UNIMPLEMENTED] = (protocol) => protocol._handlers.REQUEST_FAILURE(protocol)

// An exchange of keys can take half a second, in which no other session is served, and a server may begin the next one
// at once. Nothing is read from it for nine times as long. The first exchange does not come through this handler.
const beginExchange = messageHandlers[KEXINIT]
const sockets = new WeakMap<Protocol, Duplex>()
messageHandlers[KEXINIT] = (protocol, message) => {
  const takeTurn = (work: () => unknown): unknown => {
    const begun = performance.now()
    const end = work()
    const sock = sockets.get(protocol)?.pause()
    setTimeout(() => sock?.resume(), 9 * (performance.now() - begun))
    return end
  }
  const end = takeTurn(() => beginExchange(protocol, message))
  const { _kex: exchange } = protocol
  const parse = exchange.parse.bind(exchange)
  exchange.parse = (answer) => takeTurn(() => parse(answer))
  return end
}

const channels = load('Channel')
// The library refills a window only when half of it is used, so a distant server is idle half of the time. Refilling
// every four packets makes it as fast as `ssh`. The client copies the value when it loads.
const REFILL_BYTES = 4 * channels.PACKET_SIZE
channels.WINDOW_THRESHOLD = channels.MAX_WINDOW - REFILL_BYTES

const library = require('ssh2') as { Client: new () => Client; BaseAgent: new () => Ssh2Agent }

export const ALGORITHMS = {
  kex: { normal: constants.DEFAULT_KEX, all: constants.SUPPORTED_KEX },
  cipher: { normal: constants.DEFAULT_CIPHER, all: constants.SUPPORTED_CIPHER },
  hmac: { normal: constants.DEFAULT_MAC, all: constants.SUPPORTED_MAC },
  compress: { normal: constants.DEFAULT_COMPRESSION, all: constants.SUPPORTED_COMPRESSION },
  serverHostKey: {
    normal: [...HOST_CERTIFICATES, ...constants.DEFAULT_SERVER_HOST_KEY],
    all: [...HOST_CERTIFICATES, ...constants.SUPPORTED_SERVER_HOST_KEY],
  },
}

export function newClient(): Client {
  const client = new library.Client()
  // Every forward on a connection adds a listener.
  client.setMaxListeners(0)
  return client
}

/** What may wait for a server to read it before its requests are counted, and how many of them it may then make. */
const MAX_UNREAD_BYTES = 2 ** 20
const MAX_UNREAD_REPLIES = 1000

const closedByServer = new WeakSet<Channel>()

/** Connects the client. Its "error" event also reports the server's reason for disconnecting. */
export function connectClient(client: Client, config: ClientConfig, events: LoginEvents): void {
  client.connect({
    ...config,
    hostVerifier(blob, done) {
      const { negotiated } = client._protocol._kex
      // The signature is by the plain key, and is verified after this.
      if (isCertificateType(negotiated.serverHostKey)) negotiated.serverHostKey = readCertificate(blob).keyType
      return config.hostVerifier(blob, done)
    },
  })
  client.prependOnceListener('ready', () => {
    // Otherwise it would be called for every packet from here on.
    client._protocol._debug = undefined
    // Any received data shows that the server is alive, but the library counts only replies to its keepalives.
    config.sock.on('data', client._resetKA)
  })
  // Every SFTP channel on the connection adds a listener.
  config.sock.setMaxListeners(0)
  sockets.set(client._protocol, config.sock)
  const handlers = client._protocol._handlers
  holdBack(config.sock, handlers)
  const { CHANNEL_CLOSE, DISCONNECT, USERAUTH_FAILURE } = handlers
  handlers.CHANNEL_CLOSE = (protocol, number) => {
    const channel = client._chanMgr.get(number)
    if (typeof channel === 'object') closedByServer.add(channel)
    CHANNEL_CLOSE(protocol, number)
  }
  handlers.DISCONNECT = (protocol, reason, description) => {
    // The library's own error, which follows, has a text of its own if the server gave none.
    if (description) client.emit('error', Object.assign(new Error(description), { code: reason, said: description }))
    DISCONNECT(protocol, reason, description)
  }
  handlers.EXT_INFO = (_protocol, extensions) =>
    events.onSignatureAlgorithms(extensions.find(({ name }) => name === 'server-sig-algs')?.algs ?? [])
  handlers.USERAUTH_FAILURE = (protocol, methods, isPartial) => {
    events.onRefused(methods, isPartial)
    USERAUTH_FAILURE(protocol, methods, isPartial)
  }
  handlers.USERAUTH_INFO_REQUEST = (protocol, name, instruction, prompts = []) =>
    events.onRound(name, instruction, prompts, (answer) => {
      if (Array.isArray(answer)) return protocol.authInfoRes(answer)
      // The server drops the dialogue without a reply to it (RFC 4252, 5.1).
      protocol._authsQueue.length = 0
      return protocol.authPassword(answer.username, answer.password)
    })
  handlers.USERAUTH_PASSWD_CHANGEREQ = (protocol, prompt) =>
    events.onPasswordExpired(prompt, (username, old, next) => protocol.authPassword(username, old, next))
}

/**
 * Reads nothing more from a server that makes requests and does not read the replies: they would fill the memory. The
 * bytes alone do not show this, because an upload to a slow server waits in the same place.
 */
function holdBack(sock: Duplex, handlers: Protocol['_handlers']): void {
  let replies = 0
  for (const name of ['GLOBAL_REQUEST', 'CHANNEL_OPEN', 'CHANNEL_REQUEST'] as const) {
    const handle = handlers[name]
    handlers[name] = (...message) => {
      handle(...message)
      replies = sock.writableLength < MAX_UNREAD_BYTES ? 0 : replies + 1
      if (replies === 0 || replies % MAX_UNREAD_REPLIES > 0) return
      sock.pause()
      sock.once('drain', () => sock.resume())
    }
  }
}

export function hasIdentified({ _protocol: protocol }: Client): boolean {
  return protocol._remoteIdentRaw !== undefined
}

export function hasAgreedOnAlgorithms({ _protocol: protocol }: Client): boolean {
  return protocol._kex !== undefined
}

/** Only the socket of the first hop has a remote address. */
export function socketOf(client: Client): Client['_sock'] {
  return client._sock
}

export function isConnected({ _sock: sock }: Client): boolean {
  return sock.writable && sock.readable
}

export function serverVersionOf(client: Client): string {
  return String(client._protocol._remoteIdentRaw)
}

export function negotiatedOf(client: Client): Negotiated {
  return client._protocol._kex.negotiated
}

/** An agent with one key, offered under one algorithm. */
export function loginAgent(identity: Identity, algorithm: string): Ssh2Agent {
  return Object.assign(new library.BaseAgent(), {
    getIdentities: (done: (error: null, keys: unknown[]) => void) => done(null, [new OfferedKey(identity, algorithm)]),
    sign(_key: unknown, data: Buffer, _options: unknown, done: (error: unknown, signature?: Buffer) => void) {
      identity.sign(data, algorithm.replace('-cert-v01@openssh.com', '')).then((signed) => done(null, signed), done)
    },
  })
}

/** Lets the host use an agent while a terminal is open; `serve` returns one for each request. */
export function forwardAgent(client: Client, serve: () => Duplex): void {
  // A server may ask without having been told of the agent.
  const hasTerminal = (): boolean => Object.values(client._chanMgr._channels).some(({ subtype }) => subtype === 'shell')
  client._agent = {
    getStream: (done) => (hasTerminal() ? done(null, serve()) : done(new Error('No terminal is open'))),
  }
  client._agentFwdEnabled = true
}

/** Opens a session channel, on which a shell, a command or a subsystem can be started. */
export function openSession(client: Client): Promise<Channel> {
  return new Promise((resolve, reject) => {
    // On a closed connection the library would never call back.
    if (!isConnected(client)) throw new RpcError('CONNECTION_LOST', 'The connection is closed')
    const opened = (error?: Error, channel?: Channel): void => {
      if (!channel) return reject(withWords('CHANNEL_OPEN_FAILED', 'The server opened no channel', wordsOf(error)))
      // If the connection is ending, the channel emits an error of its own. "close" follows in any case.
      resolve(channel.on('error', () => {}))
    }
    const id = client._chanMgr.add(Object.assign(opened, { type: 'session' }))
    client._protocol.session(id, channels.MAX_WINDOW, channels.PACKET_SIZE)
  })
}

/** Has the host open a TCP connection. */
export function forwardOut(client: Client, { host, port }: Endpoint): Promise<ClientChannel> {
  return new Promise((resolve, reject) => {
    client.forwardOut('127.0.0.1', 0, host, port, (error: OpenFailure | undefined, channel) => {
      if (error) reject(tunnelError(error.reason, `${host}:${port}`, wordsOf(error)))
      else resolve(channel)
    })
  })
}

type OpenFailure = Error & { reason?: unknown }

/** The server's description of why it opened no channel. The library puts a text of its own before it. */
function wordsOf(error: OpenFailure | undefined): string {
  return typeof error?.reason === 'number' ? error.message.replace('(SSH) Channel open failure: ', '') : ''
}

/** The server opened a channel, but refuses to run this program on it. */
export class RefusedRequest extends RpcError {
  constructor(kind: RpcErrorKind = 'CHANNEL_OPEN_FAILED', message = 'The server refused the request') {
    super(kind, message)
  }
}

/** Sends all requests at once, so the channel only has to be open at this moment. */
export async function start(client: Client, channel: Channel, program: Program): Promise<void> {
  const { _protocol: protocol } = client
  const { id } = channel.outgoing
  if (program.kind === 'command') return request(channel, () => protocol.exec(id, program.command, true))
  if (program.kind === 'subsystem') return request(channel, () => protocol.subsystem(id, program.name, true))

  const { termType, cols, rows, modes, env } = program
  // Otherwise the library would not send changes of the terminal's size.
  channel.subtype = 'shell'
  // The library requests agent forwarding once per connection, but some servers then allow it for the first channel
  // only.
  if (client._agentFwdEnabled) protocol.openssh_agentForward(id, false)
  // Standard error is merged into the output. The two share a window, which the library refills whenever either has
  // room, so they cannot be held back separately.
  channel.stderr.push = (bytes: Buffer | null) => bytes !== null && channel.push(bytes)
  const terminal = request(channel, () => protocol.pty(id, rows, cols, 0, 0, termType, modes, true))
  // Servers accept few variables, and a refused one must not prevent the shell.
  for (const [name, value] of Object.entries(env)) protocol.env(id, name, value, false)
  const shell = request(channel, () => protocol.shell(id, true))
  await Promise.all([terminal.catch(refuseTerminal), shell])
}

function refuseTerminal(): never {
  throw new RefusedRequest('TERMINAL_REFUSED', 'The server refused the terminal')
}

function request(channel: Channel, send: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    channel._callbacks.push((failed) => (failed ? reject(new RefusedRequest()) : resolve()))
    send()
  })
}

/**
 * Only for a channel that is never paused: the library does not count these bytes, and drops data that exceeds its
 * count.
 */
export function widenWindow(client: Client, { outgoing }: Channel, bytes: number): void {
  if (outgoing.state === 'open') client._protocol.channelWindowAdjust(outgoing.id, bytes)
}

/**
 * Leaves it to the caller how much the server may send: the returned function raises it to this many bytes. The library
 * would keep up to 4 MB for a reader that has paused, and after Ctrl-C all of that would still be shown.
 */
export function takeWindow(client: Client, channel: Channel): (bytes: number) => void {
  // As if the reader never had room: the library then waits for `_read` before it raises the window.
  const push = channel.push.bind(channel)
  channel.push = (bytes) => push(bytes) && false
  channel._read = () => {}
  return (bytes) => {
    const { incoming, outgoing } = channel
    const more = bytes - incoming.window
    if (more < REFILL_BYTES || !['open', 'eof'].includes(outgoing.state)) return
    incoming.window += more
    client._protocol.channelWindowAdjust(outgoing.id, more)
  }
}

/** Whether both sides have closed it. Its number may already belong to another channel. */
export function isClosed(channel: Channel): boolean {
  return channel.outgoing.state === 'closed'
}

/** Whether the server has closed it, and it did not just end with its connection. */
export function isClosedByServer(channel: Channel): boolean {
  return closedByServer.has(channel)
}

export function exitOf(channel: Channel): Channel['_exit'] {
  return channel._exit
}

/** Sends a signal to a started program. The channel's own `signal` does nothing once its input has ended. */
export function sendSignal(client: Client, channel: Channel, name: 'TERM' | 'KILL'): void {
  const { id, state } = channel.outgoing
  if (isConnected(client) && (state === 'open' || state === 'eof')) client._protocol.signal(id, name)
}

/**
 * Closes a channel immediately and emits "abandon". The library's `close` waits until all pending data is sent and
 * read.
 */
export function abandon(channel: ClientChannel): void {
  Object.assign(channel, { _chunk: undefined } satisfies Partial<InnerChannel>)
  channel.unpipe().resume().close()
  channel.emit('abandon')
}

/** Channels that we have closed do not count: a server confirms the close only when the program has ended. */
export function hasOpenChannels(client: Client): boolean {
  return Object.values(client._chanMgr._channels).some(({ outgoing }) => outgoing?.state !== 'closing')
}
