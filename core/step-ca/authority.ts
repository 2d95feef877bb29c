/*
 * Finds out whether a step-ca server owns the root certificate that the person named, and reads
 * its provisioners. An address becomes an `Authority` only once the root that the server shows has
 * the given fingerprint. Later requests go through the `ask` of that object, which accepts that
 * root alone and stays bound to the abort signal of the first call. The search for one provisioner
 * filters the same list that the listing returns.
 */
import { X509Certificate } from 'node:crypto'
import { z } from 'zod'
import { isStepCaUrl, normalizeRootFingerprint } from '#core-model/keys/certificates'
import { RpcError } from '#rpc/errors'
import { requestJson, expectJson } from './http.ts'

/**
 * Ends the listing even if a server hands out cursors forever: 50 pages of 100 give at most 5000
 * entries asked for.
 */
const MOST_PAGES = 50

const Root = z.object({ ca: z.string() })
/**
 * The items stay unknown here, so that one provisioner of another type does not make the whole
 * page invalid.
 */
const Page = z.object({ provisioners: z.array(z.unknown()).nullish(), nextCursor: z.string().optional() })
const Refusal = z.object({ message: z.string() })
const Provisioner = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('JWK'),
    name: z.string(),
    key: z.object({ kid: z.string() }),
    /** The private key, encrypted with the provisioner's password. */
    encryptedKey: z.string().optional(),
  }),
  z.object({
    type: z.literal('OIDC'),
    name: z.string(),
    clientID: z.string(),
    clientSecret: z.string().optional(),
    configurationEndpoint: z.string(),
  }),
])
export type Provisioner = z.infer<typeof Provisioner>

export interface AuthorityAddress {
  caUrl: string
  rootFingerprint: string
}

/** A step-ca server that was verified against the root certificate's fingerprint. */
export interface Authority {
  /** Without a trailing slash. */
  url: string
  rootFingerprint: string
  /** Requests a path: by POST if `json` is given. Rejects with the server's own message. */
  ask: (path: string, json?: object) => Promise<unknown>
}

export async function reachAuthority(address: AuthorityAddress, signal: AbortSignal): Promise<Authority> {
  const url = address.caUrl.trim().replace(/\/+$/, '')
  const rootFingerprint = normalizeRootFingerprint(address.rootFingerprint)
  if (!isStepCaUrl(url)) throw new RpcError('INVALID_PARAMS', 'The CA needs an https address', { field: 'caUrl' })
  if (!rootFingerprint) {
    throw new RpcError('INVALID_PARAMS', 'The root fingerprint has 64 hex digits', { field: 'rootFingerprint' })
  }
  // The certificate may come from an untrusted server, because only its fingerprint counts.
  const question = { url: new URL(`${url}/root/${rootFingerprint}`), trust: { rejectUnauthorized: false }, signal }
  const root = rootIn((await requestJson(question)).json)
  // Node writes the fingerprint as "AB:CD:…", hence the conversion. If the answer held no readable
  // certificate, the left side is undefined and is refused here too.
  if (root?.fingerprint256.replaceAll(':', '').toLowerCase() !== rootFingerprint) {
    throw new RpcError('HOSTKEY_REJECTED', 'The CA has no root with this fingerprint')
  }
  return {
    url,
    rootFingerprint,
    async ask(path, json) {
      const post = json && ({ type: 'application/json', body: JSON.stringify(json) } as const)
      // With `ca` set, Node drops its default authorities, so the TLS handshake fails unless the
      // server's certificate leads to this root.
      const answer = await requestJson({ url: new URL(url + path), post, trust: { ca: root.toString() }, signal })
      if (answer.isOk) return answer.json
      const { data: refusal } = Refusal.safeParse(answer.json)
      throw new RpcError('AUTH_FAILED', refusal?.message ?? `The CA answered with the status ${answer.status}`)
    },
  }
}

/** The provisioners of the supported types. */
export async function listProvisioners(authority: Authority): Promise<Provisioner[]> {
  const provisioners: Provisioner[] = []
  // The empty cursor asks for the first page; undefined ends the loop.
  let cursor: string | undefined = ''
  for (let page = 0; cursor !== undefined && page < MOST_PAGES; page++) {
    const answer: z.infer<typeof Page> = expectJson(
      Page,
      await authority.ask(`/provisioners?limit=100&cursor=${encodeURIComponent(cursor)}`),
    )
    // An entry that fits neither schema has no data and becomes an empty list, which flatMap
    // drops.
    provisioners.push(...(answer.provisioners ?? []).flatMap((item) => Provisioner.safeParse(item).data ?? []))
    // An empty cursor also means the end. Kept as it is, it would ask for the first page again.
    cursor = answer.nextCursor || undefined
  }
  return provisioners
}

export async function findProvisioner<Type extends Provisioner['type']>(
  authority: Authority,
  type: Type,
  name: string,
): Promise<Extract<Provisioner, { type: Type }>> {
  const isWanted = (item: Provisioner): item is Extract<Provisioner, { type: Type }> =>
    item.type === type && item.name === name
  const found = (await listProvisioners(authority)).find(isWanted)
  if (!found) throw new RpcError('NOT_FOUND', `The CA has no ${type} provisioner called "${name}"`)
  return found
}

/** Parses only the first certificate: the fingerprint does not vouch for any others in the text. */
function rootIn(json: unknown): X509Certificate | undefined {
  try {
    return new X509Certificate(Root.parse(json).ca)
  } catch {
    return undefined
  }
}
