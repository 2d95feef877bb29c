/** A person as an identity provider knows them. */
export interface Identity {
  kind: 'sso' | 'saml'
  /** The issuer of the server's own provider, or the id of the team whose provider it is. */
  provider: string
  subject: string
  email: string
  name: string
}
