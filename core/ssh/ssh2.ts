import { createRequire } from 'node:module'
import type { Duplex } from 'node:stream'
import type { AnyAuthMethod, BaseAgent as Ssh2Agent, Client as Ssh2Client, ClientChannel, ParsedKey } from 'ssh2'
import { RpcError } from '#rpc/errors'
import { isCertificateType, readCertificate } from './certificate.ts'
import { SshReader, sshString } from './wire.ts'

// The only file that loads the library. It lacks certificates and keys that sign elsewhere, and opens channels only
// together with their first request; what is added leans on its inner names, hence its exact version in package.json.

/** A key that may live anywhere: in a file, behind a certificate, in an agent, on a device. */
export interface Identity {
  /** The public key or certificate as the server gets it. */
  readonly blob: Buffer
  readonly comment: string
  /** What progress reports call it. */
  readonly keyRef: string
  /** Gives the whole signature, its algorithm and value. `algorithm` matters for RSA keys alone. */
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
  _kex: { sessionID: Buffer; negotiated: Negotiated }
  _remoteIdentRaw: Buffer
  _debug?: (message: string) => void
  _authsQueue: string[]
  _packetRW: {
    write: { allocStart: number; alloc(length: number): Buffer; finalize(packet: Buffer): Buffer }
  }
  _handlers: {
    USERAUTH_FAILURE: (protocol: Protocol, methods: string[], partial: boolean) => void
    USERAUTH_PASSWD_CHANGEREQ: (protocol: Protocol, prompt: string) => void
    USERAUTH_INFO_REQUEST: (protocol: Protocol, name: string, instruction: string, prompts?: Prompt[]) => void
  }
  authInfoRes(answers: string[]): void
  authPassword(username: string, password: string, newPassword?: string): void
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
  agent: Ssh2Agent
  keepaliveInterval: number
  keepaliveCountMax: number
  algorithms: Record<'kex' | 'cipher' | 'hmac' | 'serverHostKey', string[]>
  authHandler: (methods: unknown, partial: unknown, next: (step: AnyAuthMethod | false) => void) => void
  debug: (message: string) => void
  /** Answers with a boolean, or later through `done`. */
  hostVerifier: (blob: Buffer, done: (isAccepted: boolean) => void) => boolean | undefined
}

export interface Client extends Omit<Ssh2Client, 'connect'> {
  connect(config: ClientConfig): void
  _protocol: Protocol
  /** Of the first hop alone it has a remote address. */
  _sock: Duplex & { remoteAddress?: string }
  _agentFwdEnabled: boolean
  _chanMgr: {
    /** One that is being opened has no `outgoing` yet. */
    _channels: Record<number, Partial<Pick<Channel, 'outgoing'>>>
    add(opened: (error?: Error, channel?: Channel) => void): number
  }
}

export interface Channel extends ClientChannel {
  outgoing: { id: number; state: 'open' | 'eof' | 'closing' | 'closed' }
  /** Kept also where it came before anybody listened. The code is null after a signal. */
  _exit: { code?: number | null; signal?: string }
  _callbacks: ((failed: boolean | Error) => void)[]
}

interface KeyParser {
  parseKey: (data: unknown, passphrase?: string) => ParsedKey | Error
  parseDERKey: (data: Buffer, type: string) => unknown
}

const require = createRequire(import.meta.url)

/** The form in which the library takes a key that it cannot read. */
class OfferedKey {
  readonly identity: Identity
  readonly type: string

  constructor(identity: Identity) {
    this.identity = identity
    this.type = new SshReader(identity.blob).text()
  }

  getPublicSSH(): Buffer {
    return this.identity.blob
  }

  isPrivateKey(): boolean {
    return false
  }
}

// Both functions are copied when the library loads: they must be replaced before.
const keyParser = require('ssh2/lib/protocol/keyParser.js') as KeyParser
const { parseKey, parseDERKey } = keyParser
keyParser.parseKey = (data, passphrase) =>
  data instanceof OfferedKey ? (data as unknown as ParsedKey) : parseKey(data, passphrase)
keyParser.parseDERKey = (data, type) => {
  if (!isCertificateType(type)) return parseDERKey(data, type)
  const { publicKey, keyType } = readCertificate(Buffer.concat([sshString(type), data]))
  return parseDERKey(publicKey.subarray(sshString(keyType).length), keyType)
}

const constants = require('ssh2/lib/protocol/constants.js') as Record<
  | 'DEFAULT_KEX'
  | 'SUPPORTED_KEX'
  | 'DEFAULT_CIPHER'
  | 'SUPPORTED_CIPHER'
  | 'DEFAULT_MAC'
  | 'SUPPORTED_MAC'
  | 'DEFAULT_SERVER_HOST_KEY'
  | 'SUPPORTED_SERVER_HOST_KEY',
  string[]
>
/** RSA certificates are missing: the library refuses them before the host key can be looked at. */
const HOST_CERTIFICATES = ['ssh-ed25519', 'ecdsa-sha2-nistp256', 'ecdsa-sha2-nistp384', 'ecdsa-sha2-nistp521'].map(
  (type) => `${type}-cert-v01@openssh.com`,
)
constants.SUPPORTED_SERVER_HOST_KEY.push(...HOST_CERTIFICATES)

const { sendPacket } = require('ssh2/lib/protocol/utils.js') as {
  sendPacket: (protocol: Protocol, packet: Buffer) => void
}
const { prototype } = require('ssh2/lib/protocol/Protocol.js') as {
  prototype: { authPK: (this: Protocol, username: string, key: unknown, ...rest: unknown[]) => void }
}
type Sign = (data: Buffer, done: (signature: Buffer) => void) => void
const USERAUTH_REQUEST = 50
// Every key comes as an `OfferedKey`: the library's own way is not needed any more.
prototype.authPK = function (username, key, ...rest) {
  const { identity, type } = key as OfferedKey
  const algorithm = rest.find((value) => typeof value === 'string') ?? signatureAlgorithm(type)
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

function signatureAlgorithm(keyType: string): string {
  return keyType === 'ssh-rsa-cert-v01@openssh.com' ? 'rsa-sha2-512-cert-v01@openssh.com' : keyType
}

const library = require('ssh2') as { Client: new () => Client; BaseAgent: new () => Ssh2Agent }

export const ALGORITHMS = {
  kex: { normal: constants.DEFAULT_KEX, all: constants.SUPPORTED_KEX },
  cipher: { normal: constants.DEFAULT_CIPHER, all: constants.SUPPORTED_CIPHER },
  hmac: { normal: constants.DEFAULT_MAC, all: constants.SUPPORTED_MAC },
  serverHostKey: {
    normal: [...HOST_CERTIFICATES, ...constants.DEFAULT_SERVER_HOST_KEY],
    all: [...HOST_CERTIFICATES, ...constants.SUPPORTED_SERVER_HOST_KEY],
  },
}

export function newClient(): Client {
  const client = new library.Client()
  // Every forward on a connection listens to it.
  client.setMaxListeners(0)
  return client
}

export function isConnected({ _sock: sock }: Client): boolean {
  return sock.writable && sock.readable
}

/** Offers one key, or none; `forward` serves the agent that the server may forward to. */
export function agentOf(identity: Identity | undefined, forward?: () => Duplex): Ssh2Agent {
  const agent = new library.BaseAgent()
  return Object.assign(agent, {
    getIdentities: (done: (error: null, keys: unknown[]) => void) =>
      done(null, identity ? [new OfferedKey(identity)] : []),
    sign(_key: unknown, data: Buffer, { hash }: { hash?: string }, done: (error: unknown, signature?: Buffer) => void) {
      const algorithm = hash === 'sha1' ? 'ssh-rsa' : hash === 'sha256' ? 'rsa-sha2-256' : 'rsa-sha2-512'
      identity!.sign(data, algorithm).then((signature) => done(null, signature), done)
    },
    ...(forward && { getStream: (done: (error: null, stream: Duplex) => void) => done(null, forward()) }),
  })
}

const WINDOW_BYTES = 2 * 1024 * 1024
const PACKET_BYTES = 32 * 1024

/** A channel for a shell, a command or a subsystem, on which nothing was asked yet. */
export function openSession(client: Client): Promise<Channel> {
  return new Promise((resolve, reject) => {
    // The library would never answer.
    if (!isConnected(client)) throw new RpcError('CONNECTION_LOST', 'The connection is closed')
    const opened = (error?: Error, channel?: Channel): void => {
      if (!channel) return reject(new RpcError('CHANNEL_OPEN_FAILED', error?.message))
      // A channel of a connection that is just ending fails on its own account; the end is reported all the same.
      channel.on('error', () => {})
      // The library asks once a connection, and some servers then give the agent to the first channel alone.
      if (client._agentFwdEnabled) client._protocol.openssh_agentForward(channel.outgoing.id, false)
      resolve(channel)
    }
    const id = client._chanMgr.add(Object.assign(opened, { type: 'session' }))
    client._protocol.session(id, WINDOW_BYTES, PACKET_BYTES)
  })
}

/** Sends a request whose answer the channel waits for. */
export function request(channel: Channel, send: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const refused = new RpcError('CHANNEL_OPEN_FAILED', 'The server refused the request')
    channel._callbacks.push((failed) => (failed ? reject(refused) : resolve()))
    send()
  })
}

/**
 * Standard error comes as output from now on. Holding each back by itself does not work: the two share a window, which
 * the library opens again whenever either has room.
 */
export function mergeStderr(channel: Channel): void {
  channel.stderr.push = (bytes: Buffer | null) => bytes !== null && channel.push(bytes)
}

/** Closes a channel now. Its own `close` waits until all that was written is sent, and all that came is read. */
export function abandon(channel: ClientChannel): void {
  // The rest of a write that waits for the server's window.
  Object.assign(channel, { _chunk: undefined })
  channel.unpipe().resume().close()
}

/** One that we have closed does not count: a server confirms that only when the program on it has ended. */
export function hasOpenChannels(client: Client): boolean {
  return Object.values(client._chanMgr._channels).some(({ outgoing }) => outgoing?.state !== 'closing')
}
