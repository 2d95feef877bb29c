/*
 * Stores, shows and removes the SAML identity provider of a team. Settings arrive as single fields
 * or as the provider's metadata XML; both ways lead through the same checks and into one row per
 * team, with most values in a JSON column. Saving and removing return the same view as reading,
 * built from the database afterwards. Other code looks a provider up by team or by organization
 * through `providerOf`.
 */
import { X509Certificate } from 'node:crypto'
import { DOMParser, onErrorStopParsing } from '@xmldom/xmldom'
import { isLoopbackHost } from '#core-model/account/server-url'
import type { TeamSamlView } from '#contract/api/teams'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'
import { refuseWithText } from '../refusal.ts'

type ServiceProvider = TeamSamlView['serviceProvider']

/** How to reach a team's identity provider, and the certificates that it signs with. */
interface SamlProvider {
  idpEntityId: string
  idpSsoUrl: string
  /**
   * PEM text as `readCertificate` writes it; saving demands at least one.
   */
  idpCerts: string[]
  metadataUrl: string | null
  emailAttribute: string | null
  nameAttribute: string | null
  requireSso: boolean
}

/**
 * The organization has its own column, because it must be unique and is searched for; the
 * inherited fields come from the JSON.
 */
export interface TeamProvider extends SamlProvider {
  teamId: string
  organization: string
  updatedAt: number
}

/**
 * How this server identifies itself to a provider. Each team has its own entity id, so that a response for one team is
 * invalid for all others.
 */
export function serviceProviderOf({ config: { url } }: ServerContext, teamId: string): ServiceProvider {
  // For team "t1" the entity id is the public URL plus "/saml/t1", with "/acs" and "/metadata"
  // below it. These must match the routes in pages.ts, and providers store them, so changing them
  // breaks existing setups.
  const entityId = `${url}/saml/${teamId}`
  return { entityId, acsUrl: `${entityId}/acs`, metadataUrl: `${entityId}/metadata` }
}

export function providerOf(
  { database }: ServerContext,
  column: 'team_id' | 'organization',
  value: string,
): TeamProvider | undefined {
  // The column name is inserted into the SQL, which its type restricts to two literals. The value
  // is bound as a parameter.
  const row = database.get<{ teamId: string; organization: string; config: string; updatedAt: number }>(
    `SELECT team_id AS teamId, organization, config, updated_at AS updatedAt FROM saml WHERE ${column} = ?`,
    value,
  )
  if (!row) return undefined
  const { config, ...rest } = row
  const provider: SamlProvider = JSON.parse(config)
  return { ...rest, ...provider }
}

export function viewSaml(context: ServerContext, { params: { id } }: { params: { id: string } }): TeamSamlView {
  const provider = providerOf(context, 'team_id', id)
  const serviceProvider = serviceProviderOf(context, id)
  // A team without a provider still gets the server's own details, which are needed to set up the
  // other side first.
  if (!provider) return { serviceProvider, config: null }
  const { teamId: _, ...config } = provider
  // Fingerprints are computed for each view and not stored, so they cannot differ from the
  // certificates.
  const certFingerprints = config.idpCerts.map((pem) => new X509Certificate(pem).fingerprint256)
  return { serviceProvider, config: { ...config, certFingerprints } }
}

export function saveSaml(
  context: ServerContext,
  { session, params, body }: ServerRequest<'teams.saml.put'>,
): TeamSamlView {
  const { database, now } = context
  const { metadataXml, organization, metadataUrl = null, emailAttribute = null, nameAttribute = null } = body
  // Metadata takes precedence: when it is given, the single provider fields of the body are
  // ignored.
  const described = metadataXml === undefined ? body : readMetadata(metadataXml)
  const { idpEntityId, idpSsoUrl, idpCerts } = described
  // `readMetadata` leaves out what it does not find, so incomplete XML is refused here just like
  // missing fields.
  if (!idpEntityId || !idpSsoUrl || !idpCerts?.length) refuseWithText('VALIDATION_samlFields')
  const { protocol, hostname } = new URL(idpSsoUrl)
  // Plain http passes only for a loopback host; other schemes are refused even there.
  if (protocol !== 'https:' && !(protocol === 'http:' && isLoopbackHost(hostname)))
    refuseWithText('VALIDATION_samlHttps')
  const provider: SamlProvider = {
    idpEntityId,
    idpSsoUrl,
    idpCerts: idpCerts.map(readCertificate),
    metadataUrl,
    emailAttribute,
    nameAttribute,
    requireSso: body.requireSso,
  }
  // A new team inserts its row and an existing one updates it, unless another team holds the
  // organization. If team A has "acme", team B changes no row by asking for "acme", whether or not
  // B already has settings, and is refused below.
  const isFree = database.run(
    `INSERT INTO saml (team_id, organization, config, updated_at) VALUES (?1, ?2, ?3, ?4)
     ON CONFLICT (team_id) DO UPDATE SET organization = ?2, config = ?3, updated_at = ?4
       WHERE NOT EXISTS (SELECT 1 FROM saml WHERE organization = ?2 AND team_id <> ?1)
     ON CONFLICT (organization) DO NOTHING`,
    params.id,
    organization,
    JSON.stringify(provider),
    now(),
  )
  if (!isFree) refuseWithText('CONFLICT_organization')
  audit(context, params.id, { type: 'team.saml.updated', actorId: session.userId })
  return viewSaml(context, { params })
}

/** Members then sign in with their passwords again. */
export function removeSaml(
  context: ServerContext,
  { session, params }: ServerRequest<'teams.saml.delete'>,
): TeamSamlView {
  const { database } = context
  // The audit entry depends on a row having existed, but the cleanup below runs either way.
  if (database.run('DELETE FROM saml WHERE team_id = ?', params.id))
    audit(context, params.id, { type: 'team.saml.removed', actorId: session.userId })
  // For SAML, `provider` holds the team id. Sessions stay open and only lose their link to the
  // provider.
  database.run('DELETE FROM identities WHERE provider = ?', params.id)
  database.run('UPDATE sessions SET provider = NULL WHERE provider = ?', params.id)
  return viewSaml(context, { params })
}

/** Accepts a certificate with or without its PEM header lines. */
function readCertificate(text: string): string {
  // Removes header lines and all whitespace, leaving bare Base64. Parsing that and printing it
  // again gives every stored certificate the same PEM form.
  const body = text.replaceAll(/-----[^-]+-----|\s/g, '')
  try {
    return new X509Certificate(Buffer.from(body, 'base64')).toString()
  } catch {
    refuseWithText('VALIDATION_samlCertificate')
  }
}

const METADATA = 'urn:oasis:names:tc:SAML:2.0:metadata'
const SIGNATURE = 'http://www.w3.org/2000/09/xmldsig#'
const REDIRECT = 'urn:oasis:names:tc:SAML:2.0:bindings:HTTP-Redirect'
const MAX_CERTIFICATES = 2
/** Several times those of the longest metadata that providers write. Ten times as many take the parser seconds. */
const MAX_TAGS = 5000

/** Parses a provider's metadata. */
function readMetadata(xml: string): Partial<Pick<SamlProvider, 'idpEntityId' | 'idpSsoUrl' | 'idpCerts'>> {
  // A document type could define entities that expand without end.
  if (xml.includes('<!DOCTYPE')) refuseWithText('VALIDATION_samlMetadata')
  // Splitting yields one piece more than there are "<", so 4,999 pass and 5,000 are refused.
  // Closing tags count too.
  if (xml.split('<').length > MAX_TAGS) refuseWithText('VALIDATION_samlComplex')
  const document = parseXml(xml)
  const provider = document.getElementsByTagNameNS(METADATA, 'IDPSSODescriptor').item(0)
  if (!provider) refuseWithText('VALIDATION_samlMetadata')
  const entities = Array.from(document.getElementsByTagNameNS(METADATA, 'EntityDescriptor'))
  // Takes the entity that directly encloses the chosen descriptor, since metadata can describe
  // several. The id, address and keys thus belong to one provider.
  const idpEntityId = entities.find((entity) => entity === provider.parentNode)?.getAttribute('entityID')
  const services = Array.from(provider.getElementsByTagNameNS(METADATA, 'SingleSignOnService'))
  const redirect = services.find((service) => service.getAttribute('Binding') === REDIRECT)
  const keys = Array.from(provider.getElementsByTagNameNS(METADATA, 'KeyDescriptor'))
  // A key without `use` serves both purposes in SAML, so only those marked for encryption are
  // skipped.
  const idpCerts = keys
    .filter((key) => key.getAttribute('use') !== 'encryption')
    .flatMap((key) => Array.from(key.getElementsByTagNameNS(SIGNATURE, 'X509Certificate')))
    .flatMap(({ textContent }) => textContent ?? [])
  // Repeated certificates are dropped before the limit applies: A, A, B, C gives A and B.
  return {
    ...(idpEntityId && { idpEntityId }),
    ...(redirect && { idpSsoUrl: redirect.getAttribute('Location') ?? '' }),
    idpCerts: [...new Set(idpCerts)].slice(0, MAX_CERTIFICATES),
  }
}

/**
 * Stops at the first error instead of repairing the XML, so malformed metadata is refused and not
 * half read.
 */
function parseXml(xml: string) {
  try {
    return new DOMParser({ onError: onErrorStopParsing }).parseFromString(xml, 'text/xml')
  } catch {
    refuseWithText('VALIDATION_samlMetadata')
  }
}
