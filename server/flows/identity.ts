/** Somebody whom an identity provider knows. */
export interface Identity {
  kind: 'sso' | 'saml'
  /** The issuer of the server's own provider, or the team whose provider it is. */
  provider: string
  subject: string
  email: string
  name: string
}
