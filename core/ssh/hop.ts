import { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { RpcError } from '#rpc/errors'
import type { CertInfo } from '#core-model/keys/key-types'
import type { Result } from '#rpc/methods'
import type { ConnectSpec, HopSpec } from '#rpc/types'
import { type SshFailure, sshError } from '../connect-errors.ts'
import { algorithmsOf } from './algorithms.ts'
import { isCertificateType, readCertificate } from './certificate.ts'
import { endsLogin, type KeySources, Login, type LoginCallbacks } from './login.ts'
import { sha256Fingerprint } from './public-key.ts'
import {
  type Client,
  type ClientConfig,
  connectClient,
  forwardAgent,
  hasAgreedOnAlgorithms,
  hasIdentified,
  type Identity,
  newClient,
} from './ssh2.ts'
import { SshReader } from './wire.ts'

/** Servers may send lines before they identify themselves. */
const LONGEST_GREETING = 4096
const KEEP_ALIVE_MS = 30_000

export interface HostKey {
  keyType: string
  publicKey: Buffer
  /** Set only for a host certificate that its authority really signed. */
  cert?: CertInfo
}

interface HopCallbacks extends LoginCallbacks {
  verifyHostKey(key: HostKey): Promise<Result<'hostkey.verify'>>
}

export interface HopRequest {
  spec: HopSpec
  /** Connected to the hop's SSH server. */
  sock: Duplex
  keys: KeySources
  keepalive?: ConnectSpec['keepalive']
  clientVersion?: string
  /** Serves the agent that the server may use, once this key has logged in. */
  serveAgent?: (loginKey: Identity | undefined) => Duplex
  callbacks: HopCallbacks
  /** Called when the first bytes arrive. */
  onAnswer?: () => void
  signal: AbortSignal
}

export interface Hop {
  label: string
  client: Client
  login: Login
  hostKeyFingerprint: string
  /** What the server has said before the login. */
  banner: string
}

/** Opens an SSH connection, has the host key checked and logs in. */
export function openHop(request: HopRequest): Promise<Hop> {
  const { spec, sock, keys, keepalive, clientVersion = 'Velmarch_1', serveAgent, callbacks, onAnswer, signal } = request
  const { username } = spec.auth
  const client = newClient()
  const login = new Login(spec, keys, callbacks)

  return new Promise((resolve, reject) => {
    let hostKey: HostKey | undefined
    let isExpected = true
    let greeting: Buffer = Buffer.alloc(0)
    /** A server that refuses a login may have said why before. */
    let banner = ''
    /** The server's algorithms of the kind that was compared last. */
    let offered = ''
    const fail = (error: unknown): void => {
      signal.removeEventListener('abort', abort)
      reject(error)
      sock.destroy()
    }
    const failBy = ({ message, code, level, said = '' }: SshFailure): void => {
      const { methodsTried, serverMethods = [] } = login
      const hasAgreed = hasAgreedOnAlgorithms(client)
      const progress = {
        greeting: hasIdentified(client) ? undefined : greeting,
        hasAgreedOnAlgorithms: hasAgreed,
        methodsTried: [...methodsTried],
        serverMethods,
      }
      const words = (hasAgreed ? banner : offered) + said
      fail(sshError({ message, code, level, said: words }, progress))
    }
    const abort = (): void => {
      const { reason } = signal
      // What a server says instead of identifying itself explains the silence.
      if (greeting.length > 0 && !hasIdentified(client) && isTimeout(reason)) failBy(reason)
      else fail(reason)
    }
    signal.addEventListener('abort', abort, { once: true })

    client.on('ready', () => {
      signal.removeEventListener('abort', abort)
      if (sock instanceof Socket) sock.setKeepAlive(false)
      login.succeeded()
      if (serveAgent && isExpected) forwardAgent(client, () => serveAgent(login.current?.identity))
      const hostKeyFingerprint = sha256Fingerprint(hostKey!.publicKey)
      resolve({ label: spec.label, client, login, hostKeyFingerprint, banner })
    })
    // The listener stays: after a failed handshake the library reports a second error.
    client.on('error', (error: SshFailure) => {
      // This key could not sign. The next one is tried.
      if (error.level === 'agent' && !endsLogin(error)) callbacks.log('warn', `A key cannot sign: ${error.message}`)
      else if (error instanceof RpcError) fail(error)
      else failBy(error)
    })
    // A tunnel stays half open if the server behind it goes away, and the loss would go unnoticed.
    client.on('end', () => sock.destroy())
    client.on('close', () => failBy({ message: 'The server closed the connection', level: 'client-socket' }))
    client.on('banner', (text) => {
      banner = `${banner}${text}\n`.slice(0, LONGEST_GREETING)
      callbacks.log('info', text.trimEnd())
      callbacks.said(text)
    })

    const config: ClientConfig = {
      sock,
      username,
      ident: clientVersion,
      // The caller has the time limit, which is paused while a person is asked.
      readyTimeout: 0,
      keepaliveInterval: (keepalive?.intervalSec ?? 0) * 1000,
      // With 0 the library would give up before the first keepalive.
      keepaliveCountMax: Math.max(1, keepalive?.countMax ?? 3),
      algorithms: algorithmsOf(spec.algorithms),
      debug(message) {
        callbacks.log('debug', message)
        offered = /^Handshake: \(remote\) (.*)/.exec(message)?.[1] ?? offered
      },
      authHandler: (_methods, _partial, done) => void login.next().then(done, fail),
      hostVerifier(blob: Buffer, done: (isAccepted: boolean) => void) {
        const presented = readHostKey(blob)
        // The server presents its key again at each key exchange.
        if (hostKey) return hostKey.publicKey.equals(presented.publicKey)
        hostKey = presented
        callbacks.verifyHostKey(presented).then(({ accept, isUnexpected }) => {
          if (isUnexpected) {
            isExpected = false
            login.distrust()
          }
          if (accept) done(true)
          else fail(new RpcError('HOSTKEY_REJECTED', 'The host key was not accepted'))
        }, fail)
        return undefined
      },
    }
    connectClient(client, config, {
      onSignatureAlgorithms: (algorithms) => (login.signatureAlgorithms = algorithms),
      onRefused: (methods, isPartial) => login.refused(methods, isPartial),
      onRound: (name, instruction, prompts, answer) =>
        void login.answerRound(name, instruction, prompts).then(answer, fail),
      onPasswordExpired: (prompt, change) =>
        void login.changePassword(prompt).then(([old, next]) => change(username, old, next), fail),
    })
    const onGreeting = (bytes: Buffer): void => {
      if (greeting.length === 0) onAnswer?.()
      greeting = Buffer.concat([greeting, bytes]).subarray(0, LONGEST_GREETING)
      if (hasIdentified(client)) sock.off('data', onGreeting)
    }
    // The library has paused the socket until it reads itself.
    sock.on('data', onGreeting)
    // A login may wait for a person for minutes, and the library sends its own keepalives only after it.
    if (sock instanceof Socket) sock.setKeepAlive(true, KEEP_ALIVE_MS)
  })
}

/** A certificate that proves nothing counts as the bare key in it. */
export function readHostKey(blob: Buffer): HostKey {
  const keyType = new SshReader(blob).text()
  if (!isCertificateType(keyType)) return { keyType, publicKey: blob }
  const { info, isSigned, ...key } = readCertificate(blob)
  // No critical options are defined for host certificates, and a certificate with an unknown one must be refused.
  const counts = isSigned && info.certType === 'host' && Object.keys(info.criticalOptions).length === 0
  return { ...key, ...(counts && { cert: info }) }
}

function isTimeout(reason: unknown): reason is RpcError {
  return reason instanceof RpcError && reason.kind === 'CONNECT_TIMEOUT'
}
