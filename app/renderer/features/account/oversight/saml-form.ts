/*
 * Converts a team's SAML configuration into a form draft, checks the draft and converts it back
 * into a request body. Pasted metadata switches the mode: the provider fields are then neither
 * required nor sent.
 */
import type { PutTeamSamlBody, TeamSamlView } from '#contract/api/teams'
import { errorText } from '../../../validation/error-text.ts'
import { errorIf, type FieldError, isBlank, validateSsoOrganization } from '../../../validation/fields.ts'

export type SamlDraft = ReturnType<typeof draftOf>

export function draftOf(config: TeamSamlView['config']) {
  // Missing certificates become empty strings, so a configuration with one certificate fills cert
  // and leaves cert2 empty. Without a configuration both are empty.
  const [cert = '', cert2 = ''] = config?.idpCerts ?? []
  return {
    organization: config?.organization ?? '',
    metadataUrl: config?.metadataUrl ?? '',
    metadataXml: '',
    idpEntityId: config?.idpEntityId ?? '',
    idpSsoUrl: config?.idpSsoUrl ?? '',
    cert,
    cert2,
    emailAttribute: config?.emailAttribute ?? '',
    nameAttribute: config?.nameAttribute ?? '',
    requireSso: config?.requireSso ?? false,
  }
}

/** Metadata replaces the fields that are otherwise filled in by hand. */
export const hasMetadata = ({ metadataXml }: SamlDraft): boolean => !isBlank(metadataXml)

/** In the order of the fields. */
export function errorsOf(draft: SamlDraft, isFetching: boolean) {
  // With metadata present, the checks on the provider's fields are off, even if these still hold
  // text.
  const isByHand = !hasMetadata(draft)
  const missing = (text: string) => errorText(errorIf(isByHand && isBlank(text), 'forms:errors.samlFieldRequired'))
  return {
    organization: errorText(validateSsoOrganization(draft.organization)),
    metadataUrl: errorText(urlError(draft.metadataUrl, isFetching)),
    idpEntityId: missing(draft.idpEntityId),
    idpSsoUrl: isByHand ? errorText(urlError(draft.idpSsoUrl, true)) : undefined,
    cert: missing(draft.cert),
  }
}

/**
 * A blank text is an error just when the field is required. The metadata URL is required while
 * isFetching is set, the sign-on URL whenever the fields are filled in by hand.
 */
function urlError(text: string, isRequired: boolean): FieldError {
  if (isBlank(text)) return errorIf(isRequired, 'forms:errors.samlFieldRequired')
  // URL.parse returns null for malformed text instead of throwing, so the protocol is undefined
  // and fails the test, as "ftp:" does.
  const protocol = URL.parse(text.trim())?.protocol
  return errorIf(protocol !== 'https:' && protocol !== 'http:', 'forms:errors.urlInvalid')
}

export function bodyOf(draft: SamlDraft): PutTeamSamlBody {
  // The body carries either the metadata or the provider's fields, not both. A blank second
  // certificate is dropped from the array.
  const provider = hasMetadata(draft)
    ? { metadataXml: draft.metadataXml }
    : {
        idpEntityId: draft.idpEntityId.trim(),
        idpSsoUrl: draft.idpSsoUrl.trim(),
        idpCerts: [draft.cert, draft.cert2].flatMap((cert) => cert.trim() || []),
      }
  // Optional texts that are blank after trimming are sent as null, not as empty strings.
  return {
    ...provider,
    organization: draft.organization.trim(),
    metadataUrl: draft.metadataUrl.trim() || null,
    emailAttribute: draft.emailAttribute.trim() || null,
    nameAttribute: draft.nameAttribute.trim() || null,
    requireSso: draft.requireSso,
  }
}
