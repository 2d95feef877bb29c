import type { Duplex } from 'node:stream'
import { RpcError } from '#rpc/errors'
import type { CertInfo } from '#core-model/keys/key-types'
import type { ConnectSpec, HopSpec } from '#rpc/types'
import { algorithmsOf } from './algorithms.ts'
import { isCertificateType, readCertificate } from './certificate.ts'
import { endsLogin, Login, type LoginCallbacks } from './login.ts'
import { sha256Fingerprint } from './public-key.ts'
import { type Client, type ClientConfig, connectClient, forwardAgent, type Identity, newClient } from './ssh2.ts'
import { SshReader } from './wire.ts'

export interface HostKey {
  keyType: string
  publicKey: Buffer
  /** Set only for a host certificate that its authority really signed. */
  cert?: CertInfo
}

interface HopCallbacks extends LoginCallbacks {
  verifyHostKey(key: HostKey): Promise<boolean>
}

export interface HopRequest {
  spec: HopSpec
  /** Connected to the hop's SSH server. */
  sock: Duplex
  identities: readonly (() => Promise<Identity[]>)[]
  keepalive?: ConnectSpec['keepalive']
  clientVersion?: string
  /** Serves the agent that the server may use, once this key has logged in. */
  serveAgent?: (loginKey: Identity | undefined) => Duplex
  callbacks: HopCallbacks
  signal: AbortSignal
}

export interface Hop {
  label: string
  client: Client
  login: Login
  hostKeyFingerprint: string
}

/** Opens an SSH connection, has the host key checked and logs in. */
export function openHop(request: HopRequest): Promise<Hop> {
  const { spec, sock, identities, keepalive, clientVersion = 'Velmarch_1', serveAgent, callbacks, signal } = request
  const { username } = spec.auth
  const client = newClient()
  const login = new Login(spec, identities, callbacks)

  return new Promise((resolve, reject) => {
    let hostKey: HostKey | undefined
    const fail = (error: unknown): void => {
      signal.removeEventListener('abort', abort)
      reject(error)
      sock.destroy()
    }
    const abort = (): void => fail(signal.reason)
    signal.addEventListener('abort', abort, { once: true })

    client.on('ready', () => {
      signal.removeEventListener('abort', abort)
      login.succeeded()
      if (serveAgent) forwardAgent(client, () => serveAgent(login.current?.identity))
      resolve({ label: spec.label, client, login, hostKeyFingerprint: sha256Fingerprint(hostKey!.publicKey) })
    })
    // The listener stays: after a failed handshake the library reports a second error.
    client.on('error', (error: Error & { level?: string }) => {
      // This key could not sign. The next one is tried.
      if (error.level === 'agent' && !endsLogin(error)) callbacks.log('warn', `A key cannot sign: ${error.message}`)
      else fail(error instanceof RpcError ? error : connectError(error, login))
    })
    // A tunnel stays half open if the server behind it goes away, and the loss would go unnoticed.
    client.on('end', () => sock.destroy())
    client.on('close', () => fail(new RpcError('CONNECTION_LOST', 'The server closed the connection')))
    client.on('banner', (text) => callbacks.log('info', text.trimEnd()))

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
      debug: (message) => callbacks.log('debug', message),
      authHandler: (_methods, _partial, done) => void login.next().then(done, fail),
      hostVerifier(blob: Buffer, done: (isAccepted: boolean) => void) {
        const presented = readHostKey(blob)
        // The server presents its key again at each key exchange.
        if (hostKey) return hostKey.publicKey.equals(presented.publicKey)
        hostKey = presented
        callbacks.verifyHostKey(presented).then((isAccepted) => {
          if (isAccepted) done(true)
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
  })
}

function readHostKey(blob: Buffer): HostKey {
  const keyType = new SshReader(blob).text()
  if (!isCertificateType(keyType)) return { keyType, publicKey: blob }
  const { info, isSigned, ...key } = readCertificate(blob)
  // No critical options are defined for host certificates, and a certificate with an unknown one must be refused.
  const counts = isSigned && info.certType === 'host' && Object.keys(info.criticalOptions).length === 0
  return { ...key, ...(counts && { cert: info }) }
}

function connectError(error: Error & { level?: string; code?: string | number }, login: Login): RpcError {
  const { message, level, code } = error
  if (/no matching/i.test(message)) return new RpcError('ALGORITHM_NEGOTIATION_FAILED', message)
  const methodsTried = [...login.methodsTried]
  // After too many attempts, servers disconnect with a numeric reason.
  if (level === 'client-authentication' || (typeof code === 'number' && methodsTried.length > 0)) {
    return new RpcError('AUTH_FAILED', message, { methodsTried, serverMethods: login.serverMethods ?? [] })
  }
  return new RpcError('CONNECTION_LOST', message)
}
