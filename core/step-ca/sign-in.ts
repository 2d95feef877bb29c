import { createHash, randomBytes } from 'node:crypto'
import { z } from 'zod'
import { RpcError } from '#rpc/errors'
import { requestJson, expectJson } from './http.ts'
import type { Provisioner } from './authority.ts'

/** Some authorities give the provider's address without this path. */
const WELL_KNOWN = '/.well-known/openid-configuration'

const Configuration = z.object({ authorization_endpoint: z.url(), token_endpoint: z.url() })
const Token = z.object({ id_token: z.string() })
const Refusal = z.object({ error: z.string(), error_description: z.string().optional() })

export interface SignIn {
  /** The page to open in the browser, and the `state` that its redirect must return. */
  authorizationUrl: string
  state: string
  /** Exchanges the code that the browser returns for the person's identity token. */
  finish: (code: string, signal: AbortSignal) => Promise<string>
}

/** Starts a sign-in at the provisioner's identity provider. PKCE ensures that only this process can finish it. */
export async function beginSignIn(
  { clientID, clientSecret, configurationEndpoint }: Extract<Provisioner, { type: 'OIDC' }>,
  redirectUri: string,
  signal: AbortSignal,
): Promise<SignIn> {
  const url = new URL(configurationEndpoint)
  if (!url.pathname.endsWith(WELL_KNOWN)) url.pathname = url.pathname.replace(/\/*$/, WELL_KNOWN)
  const configuration = expectJson(Configuration, (await requestJson({ url, signal })).json)
  const verifier = randomBytes(32).toString('base64url')
  const state = randomBytes(32).toString('base64url')
  const authorization = new URL(configuration.authorization_endpoint)
  const query = {
    client_id: clientID,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope: 'openid email',
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
  }
  for (const [name, value] of Object.entries(query)) authorization.searchParams.set(name, value)

  return {
    authorizationUrl: authorization.href,
    state,
    async finish(code, stop) {
      const body = new URLSearchParams({
        grant_type: 'authorization_code',
        code,
        client_id: clientID,
        ...(clientSecret && { client_secret: clientSecret }),
        redirect_uri: redirectUri,
        code_verifier: verifier,
      })
      const post = { type: 'application/x-www-form-urlencoded', body: String(body) } as const
      const { json } = await requestJson({ url: new URL(configuration.token_endpoint), post, signal: stop })
      const { data: token } = Token.safeParse(json)
      if (token) return token.id_token
      const { data: refusal } = Refusal.safeParse(json)
      throw new RpcError('AUTH_FAILED', refusal?.error_description ?? refusal?.error ?? 'The sign-in gave no identity')
    },
  }
}
