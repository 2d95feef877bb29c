import type { Configuration } from 'openid-client'
import { z } from 'zod'
import { isLoopbackHost } from '#core-model/account/server-url'
import { Email } from '#contract/api/values'
import type { ServerConfig } from '../config.ts'
import type { Identity } from './identity.ts'

/** The path to which the provider sends the browser back. */
export const OIDC_RETURN_PATH = '/sso/callback'

/** An address that the provider has not verified could belong to anybody. */
const Person = z.object({ email: Email, email_verified: z.literal(true), name: z.string().optional() })

/** Values that tie the provider's response to the browser that we sent there. */
export interface OidcTask {
  nonce: string
  verifier: string
}

/** The server's own identity provider, accessed with OpenID Connect. */
export class OidcProvider {
  readonly #config: NonNullable<ServerConfig['sso']>
  readonly #returnUrl: string
  #discovered: Promise<Configuration> | undefined

  constructor(config: NonNullable<ServerConfig['sso']>, publicUrl: string) {
    this.#config = config
    this.#returnUrl = publicUrl + OIDC_RETURN_PATH
  }

  async newTask(): Promise<OidcTask> {
    const { randomNonce, randomPKCECodeVerifier } = await import('openid-client')
    return { nonce: randomNonce(), verifier: randomPKCECodeVerifier() }
  }

  async addressFor(state: string, { nonce, verifier }: OidcTask): Promise<string> {
    const { buildAuthorizationUrl, calculatePKCECodeChallenge } = await import('openid-client')
    const address = buildAuthorizationUrl(await this.#discover(), {
      redirect_uri: this.#returnUrl,
      scope: 'openid email profile',
      state,
      nonce,
      code_challenge: await calculatePKCECodeChallenge(verifier),
      code_challenge_method: 'S256',
    })
    return address.href
  }

  /** Returns who has signed in at the provider. `query` is the query string that the browser brought back. */
  async identify(state: string, { nonce, verifier }: OidcTask, query: string): Promise<Identity> {
    const { authorizationCodeGrant, fetchUserInfo } = await import('openid-client')
    const configuration = await this.#discover()
    const tokens = await authorizationCodeGrant(configuration, new URL(this.#returnUrl + query), {
      expectedState: state,
      expectedNonce: nonce,
      pkceCodeVerifier: verifier,
      idTokenExpected: true,
    })
    const claims = tokens.claims()
    if (!claims) throw new Error('the provider sent no identity')
    // Many providers return the address only from the user info endpoint.
    const { email, name } = Person.parse(
      claims['email_verified'] === undefined
        ? await fetchUserInfo(configuration, tokens.access_token, claims.sub)
        : claims,
    )
    const provider = configuration.serverMetadata().issuer
    return { kind: 'sso', provider, subject: claims.sub, email, name: name || email }
  }

  /** Cached once it succeeds; after a failure, the next sign-in tries again. */
  #discover(): Promise<Configuration> {
    return (this.#discovered ??= this.#ask().catch((error: unknown) => {
      this.#discovered = undefined
      throw error
    }))
  }

  async #ask(): Promise<Configuration> {
    const { allowInsecureRequests, discovery } = await import('openid-client')
    const { issuer, clientId, clientSecret } = this.#config
    const url = new URL(issuer)
    const execute = isLoopbackHost(url.hostname) ? [allowInsecureRequests] : []
    return discovery(url, clientId, clientSecret, undefined, { execute })
  }
}
