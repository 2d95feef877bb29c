import type { ServerConfig } from '../config.ts'
import { Flows } from './flows.ts'
import type { Identity } from './identity.ts'
import { OidcProvider, type OidcTask } from './oidc.ts'

/** Options for the browser's own dialog. What the browser answers is checked against the challenge in them. */
interface Ceremony<Options> {
  options: Options & { challenge: string }
}
export interface NewPasskey {
  userId: string
  id: string
  publicKey: Uint8Array<ArrayBuffer>
  counter: number
  isSynced: boolean
  isBackedUp: boolean
}

/** Everything of the browser flows that is under way. */
export class BrowserFlows {
  readonly provider: OidcProvider | null
  readonly signOn: Flows<OidcTask, Identity>
  /** Each answers one request to the provider of one team. */
  readonly saml: Flows<{ teamId: string; requestId: string }, Identity>
  readonly passkeySignIn: Flows<Ceremony<object>, { userId: string }>
  readonly passkeyAdd: Flows<Ceremony<object> & { userId: string }, NewPasskey>

  constructor({ sso, url }: ServerConfig, now: () => number) {
    this.provider = sso && new OidcProvider(sso, url)
    this.signOn = new Flows('SSO_INVALID', now)
    this.saml = new Flows('SSO_INVALID', now)
    this.passkeySignIn = new Flows('PASSKEY_INVALID', now)
    this.passkeyAdd = new Flows('PASSKEY_INVALID', now)
  }
}
