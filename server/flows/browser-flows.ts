import type { ServerConfig } from '../config.ts'
import type { Limits } from '../limits.ts'
import { Flows } from './flows.ts'
import type { Identity } from './identity.ts'
import { OidcProvider, type OidcTask } from './oidc.ts'
import { SamlAnswers } from './saml-answer.ts'

/** A WebAuthn request: the options for the browser's dialog, and the challenge that its response is checked against. */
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

/** All pending browser flows. */
export class BrowserFlows {
  readonly provider: OidcProvider | null
  readonly signOn: Flows<OidcTask, Identity>
  /** Each is waiting for the response to one request to a team's provider. */
  readonly saml: Flows<{ teamId: string; requestId: string }, Identity>
  readonly samlAnswers: SamlAnswers
  readonly passkeySignIn: Flows<Ceremony<object>, { userId: string }>
  readonly passkeyAdd: Flows<Ceremony<object> & { userId: string }, NewPasskey>

  constructor({ sso, url }: ServerConfig, limits: Limits, now: () => number) {
    this.provider = sso && new OidcProvider(sso, url)
    this.signOn = new Flows('SSO_INVALID', now)
    this.saml = new Flows('SSO_INVALID', now)
    this.samlAnswers = new SamlAnswers(limits)
    this.passkeySignIn = new Flows('PASSKEY_INVALID', now)
    this.passkeyAdd = new Flows('PASSKEY_INVALID', now)
  }
}
