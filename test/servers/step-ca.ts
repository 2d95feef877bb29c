import { execFileSync } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { CompactEncrypt, exportJWK, generateKeyPair } from 'jose'
import { makeKey } from './sshd.ts'

export const PASSWORD = 'provisioner password'

/**
 * Keyed by the exact path without the query. A function that returns undefined leads to a 404.
 */
type Answers = Record<string, (body: string, url: URL) => unknown>

/**
 * Simulates a step-ca server with the provisioners "ops" (a password) and "people" (a sign-in whose code is "the
 * code").
 */
export async function startStepCa() {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-step-'))
  const at = (name: string): string => join(folder, name)
  const read = (name: string): string => readFileSync(at(name), 'utf8')
  /** The contents of the last request for a certificate. */
  const asked = { ott: '', publicKey: '', keyID: '' }

  /** Creates a certificate: a root, or one signed by `authority` for a local server. */
  function certify(name: string, authority?: string): string {
    // Without an authority the list is empty, and `-x509` makes a self-signed certificate.
    const signer = authority ? ['-CA', at(`${authority}.crt`), '-CAkey', at(`${authority}.key`)] : []
    const options = [
      '-newkey',
      'ec',
      '-pkeyopt',
      'ec_paramgen_curve:P-256',
      '-nodes',
      '-subj',
      `/CN=${name}`,
      '-addext',
      'subjectAltName=IP:127.0.0.1',
    ]
    const files = ['-keyout', at(`${name}.key`), '-out', at(`${name}.crt`)]
    // Throws if openssl exits with an error, so a failure ends the setup here and not in a later
    // TLS handshake.
    execFileSync('openssl', ['req', '-x509', ...signer, ...options, ...files], { stdio: 'ignore' })
    return new X509Certificate(read(`${name}.crt`)).fingerprint256
  }

  // Must be extractable, or `exportJWK` could not read the private key.
  const provisioner = await generateKeyPair('ES256', { extractable: true })
  const encryptedKey = await new CompactEncrypt(Buffer.from(JSON.stringify(await exportJWK(provisioner.privateKey))))
    .setProtectedHeader({ alg: 'PBES2-HS256+A128KW', enc: 'A256GCM' })
    .setKeyManagementParameters({ p2c: 100_000 })
    .encrypt(Buffer.from(PASSWORD))

  const servers: Server[] = []
  /** Starts a server with a function for each path. Without a certificate it uses http. */
  async function serve(answers: Answers, certificate?: string): Promise<string> {
    const answer: RequestListener = async (request, response) => {
      const url = new URL(request.url!, 'http://localhost')
      // For an unknown path the optional call skips its arguments too, so the body is not even
      // read.
      const json = await answers[url.pathname]?.(await text(request), url)
      response.writeHead(json === undefined ? 404 : 200).end(JSON.stringify(json ?? { message: 'not found' }))
    }
    const server = certificate
      ? createHttpsServer({ key: read(`${certificate}.key`), cert: read(`${certificate}.crt`) }, answer)
      : createServer(answer)
    servers.push(server)
    // Port 0 lets the system choose a free port, which `address()` can tell only once the server
    // listens.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    return `${certificate ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`
  }

  function authorityAnswers(provisioners: unknown[], roots = ['root']): Answers {
    return {
      // The path holds the fingerprint as bare lowercase hex, while `certify` returns it in
      // uppercase with colons. It always belongs to root.crt, even if `roots` names other
      // certificates to send.
      [`/root/${new X509Certificate(read('root.crt')).fingerprint256.replaceAll(':', '').toLowerCase()}`]: () => ({
        ca: roots.map((name) => read(`${name}.crt`)).join(''),
      }),
      // One provisioner on each page.
      '/provisioners'(_, { searchParams }) {
        // A missing cursor is null, which becomes page 0. With three provisioners the cursors that
        // follow are "1", "2" and "", and the empty one ends the list.
        const page = Number(searchParams.get('cursor'))
        return { provisioners: [provisioners[page]], nextCursor: provisioners[page + 1] ? String(page + 1) : '' }
      },
      '/ssh/sign'(body) {
        // Changes the object in place, because the caller holds a reference to it.
        Object.assign(asked, JSON.parse(body))
        writeFileSync(at('asked.pub'), `ssh-ed25519 ${asked.publicKey}`)
        execFileSync('ssh-keygen', ['-q', '-s', at('ca'), '-I', asked.keyID, '-n', 'ann', at('asked.pub')])
        // ssh-keygen names its output after the input, hence asked-cert.pub. The second field of
        // that line is the certificate in base64.
        return { crt: read('asked-cert.pub').split(' ')[1] }
      },
    }
  }

  makeKey(at('ca'))
  let challenge: string | null = null
  // The functions read `identityUrl` only when a request arrives, after the assignment is done.
  const identityUrl: string = await serve({
    '/.well-known/openid-configuration': () => ({
      authorization_endpoint: `${identityUrl}/authorize?tenant=1`,
      token_endpoint: `${identityUrl}/token`,
    }),
    '/authorize': (_, { searchParams }) => ({ challenge: (challenge = searchParams.get('code_challenge')) }),
    '/token'(body) {
      const form = new URLSearchParams(body)
      // PKCE: the hash of the verifier must equal the challenge of the latest /authorize request,
      // so a second sign-in replaces the first.
      const proof = createHash('sha256').update(form.get('code_verifier')!).digest('base64url')
      if (proof !== challenge || form.get('code') !== 'the code') return { error: 'invalid_grant' }
      return { id_token: `identity for ${form.get('client_id')}` }
    },
  })
  // The root comes first, because signing the server's certificate reads root.crt and root.key.
  const rootFingerprint = certify('root')
  certify('server', 'root')
  const provisioners = [
    { type: 'ACME', name: 'machines' },
    { type: 'JWK', name: 'ops', key: { kid: 'key 1', alg: 'ES256' }, encryptedKey },
    { type: 'OIDC', name: 'people', clientID: 'velmarch', configurationEndpoint: identityUrl },
  ]
  const caUrl = await serve(authorityAnswers(provisioners), 'server')
  const stop = () => {
    for (const server of servers) server.close()
    rmSync(folder, { recursive: true })
  }
  return {
    address: { caUrl, rootFingerprint },
    identityUrl,
    provisioner,
    asked,
    at,
    certify,
    serve,
    authorityAnswers,
    stop,
  }
}
