/*
 * Turns an audit event into the translation key of the sentence that tells it. Sign-ins and item
 * changes build their key from a detail in the event's `meta`, while other types are looked up in
 * a fixed table. A type that is not in the table ends at `audit.other`, so an unfamiliar event
 * still gets a text.
 */
import type { AuditEventView } from '#contract/api/teams'

/** Text keys by type of audit event. */
const EVENT_KEYS = {
  'team.created': 'audit.teamCreated',
  'team.updated': 'audit.teamUpdated',
  'team.transfer.started': 'audit.transferStarted',
  'team.transfer.accepted': 'audit.transferAccepted',
  'team.transfer.cancelled': 'audit.transferCancelled',
  'team.transfer.declined': 'audit.transferDeclined',
  'team.digest.updated': 'audit.digestUpdated',
  'team.statement': 'audit.statementSigned',
  'team.saml.updated': 'audit.samlUpdated',
  'team.saml.removed': 'audit.samlRemoved',
  'auth.saml.signin': 'audit.samlSignIn',
  'auth.sso.refused': 'audit.ssoRefused',
  'account.passkey.added': 'audit.passkeyAdded',
  'account.passkey.removed': 'audit.passkeyRemoved',
  'account.passkey.used': 'audit.passkeyUsed',
  'invite.created': 'audit.inviteCreated',
  'member.added': 'audit.memberAdded',
  'member.removed': 'audit.memberRemoved',
  'vault.created': 'audit.vaultCreated',
  'vault.deleted': 'audit.vaultDeleted',
  'vault.rotated': 'audit.vaultRotated',
  'vault.shared': 'audit.vaultShared',
  'vault.unshared': 'audit.vaultUnshared',
  'vault.access_expired': 'audit.vaultAccessExpired',
  'device.revoked': 'audit.deviceRevoked',
  'audit.exported': 'audit.exported',
  'team.policy.relaxed': 'audit.policyRelaxed',
  'team.signer.tail_share': 'audit.tailShare',
  'team.checkpoint_needed': 'audit.checkpointNeeded',
  'vault.soft_deleted': 'audit.vaultSoftDeleted',
  'vault.restored': 'audit.vaultRestored',
  'vault.purged': 'audit.vaultPurged',
  'team.proposal.created': 'audit.proposalCreated',
  'team.proposal.resolved': 'audit.proposalResolved',
  'team.attestation.overruled': 'audit.attestationOverruled',
  'report.exported': 'audit.reportExported',
  'vault.rotation_limited': 'audit.rotationLimited',
} as const

const SIGN_IN_METHODS = ['password', 'sso', 'saml', 'recovery'] as const
const ITEM_ACTIONS = ['created', 'updated', 'deleted'] as const

/** The text's parameters are `actor`, `user`, `type` and `kind`. */
export function eventKey({ type, meta }: Pick<AuditEventView, 'type' | 'meta'>) {
  // `meta` may be null, and destructuring null would throw, hence the empty object. Its values
  // stay `unknown` until they match a listed word.
  const { method, action } = (meta ?? {}) as { method?: unknown; action?: unknown }
  // `{ method: 'saml' }` gives `audit.signIn.saml`; a missing or unlisted method gives
  // `audit.signIn.other`.
  if (type === 'auth.signin')
    return `audit.signIn.${SIGN_IN_METHODS.find((known) => known === method) ?? 'other'}` as const
  // An unlisted action such as "renamed" is told as `audit.item.updated`, so no key is built from
  // a word without a text.
  if (type === 'item.changed')
    return `audit.item.${ITEM_ACTIONS.find((known) => known === action) ?? 'updated'}` as const
  return isKnown(type) ? EVENT_KEYS[type] : 'audit.other'
}

/**
 * Own keys only: with `in`, a type called "toString" would be found on the prototype and would
 * yield a function in place of a key.
 */
const isKnown = (type: string): type is keyof typeof EVENT_KEYS => Object.hasOwn(EVENT_KEYS, type)
