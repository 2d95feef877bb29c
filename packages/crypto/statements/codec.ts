/*
 * Converts team statements of all supported versions to and from their signed bytes. Signing
 * encodes the statement, prefixes the signing domain and signs; opening checks the size, then the
 * signature, then decodes, and finally compares the epoch with the one on the wire. Decoding
 * accepts a version 3 body only if encoding the result again gives identical bytes, so a statement
 * has a single valid form.
 */
import { hash } from 'node:crypto'
import { bytesEqual, concatBytes, fromB64U, toB64U, utf8 } from '#core-model/bytes'
import { canonicalJson } from '#core-model/canonical-json'
import { STATEMENT_DOMAIN } from '../labels.ts'
import { CryptoError, type CryptoProvider } from '../provider.ts'
import { integer, isObject, must, parseJson, record } from './fields.ts'
import { decodeTeamStatement, encodeTeamStatement, type TeamStatementV2 } from './statement-v2.ts'
import { decodeV3, normalizeTeamStatementV3, type TeamStatementV3 } from './statement-v3.ts'

export type TeamStatement = TeamStatementV2 | TeamStatementV3

/** A signed statement in the format of the account server; `body` and `signature` are Base64url. */
export interface TeamStatementWire {
  epoch: number
  signerId: string
  body: string
  signature: string
}

export interface OpenedStatement {
  statement: TeamStatement
  /** The signed bytes. Hashes are computed from these, never from a statement that was encoded again. */
  bytes: Uint8Array
}

/**
 * Inclusive: a body of 524,288 bytes passes and one more byte is refused. Patches use the same
 * default limit for their output.
 */
export const TEAM_STATEMENT_DECODER_CAP = 512 * 1024

/** The hash that the next statement contains as `prev`. */
export function teamStatementHash(bytes: Uint8Array): string {
  return hash('sha256', bytes)
}

/** Checks only the size. To validate a draft, decode the result. */
export function encodeAnyTeamStatement(statement: TeamStatement): Uint8Array {
  // Older versions return before the size check, so an oversized one is noticed only when it is
  // decoded or opened.
  if (statement.v !== 3) return encodeTeamStatement(statement)
  const bytes = encodeV3(statement)
  if (bytes.length > TEAM_STATEMENT_DECODER_CAP) {
    throw new CryptoError('CRYPTO_BAD_VERSION', 'Team statement is above the decoder cap', { bytes: bytes.length })
  }
  return bytes
}

export function decodeAnyTeamStatement(bytes: Uint8Array): TeamStatement {
  mustFit(bytes)
  const raw = parseJson(bytes)
  must(raw !== undefined, 'not JSON')
  // Must precede the choice of decoder, which would send version 4 to the older format and report
  // it as malformed. Values such as '4' or 3.5 are not newer and do go there.
  if (isNewer(raw)) {
    const { v } = raw
    throw new CryptoError('CRYPTO_BAD_VERSION', `Team statement version ${v} is unknown to this build`, { v })
  }
  if (!isObject(raw) || raw.v !== 3) return decodeTeamStatement(raw, bytes)
  const statement = decodeV3(raw)
  // Catches whatever parsing forgives, such as spaces, duplicate keys, unsorted lists and unknown
  // properties. It calls `encodeV3` directly, because the size check of `encodeAnyTeamStatement`
  // would report `CRYPTO_BAD_VERSION` instead.
  must(bytesEqual(encodeV3(statement), bytes), 'not canonical')
  return statement
}

export function signAnyTeamStatement(
  provider: CryptoProvider,
  statement: TeamStatement,
  signerId: string,
  signSk: Uint8Array,
): TeamStatementWire {
  const bytes = encodeAnyTeamStatement(statement)
  const signature = provider.signDetached(signedMessage(bytes), signSk)
  return { epoch: statement.epoch, signerId, body: toB64U(bytes), signature: toB64U(signature) }
}

export function openAnyTeamStatement(
  provider: CryptoProvider,
  signed: TeamStatementWire,
  signerSignPk: Uint8Array,
): OpenedStatement {
  return openTeamStatementBytes(provider, signed, fromB64U(signed.body), signerSignPk)
}

/** For a body that was rebuilt from a patch. Ignores the body in `signed`. */
export function openTeamStatementBytes(
  provider: CryptoProvider,
  signed: Omit<TeamStatementWire, 'body'>,
  bytes: Uint8Array,
  signerSignPk: Uint8Array,
): OpenedStatement {
  mustFit(bytes)
  const { signerId, signature, epoch } = signed
  // Verification comes before decoding, so errors about the content or a newer version arise only
  // for bytes that the signer did sign.
  if (!provider.signVerifyDetached(fromB64U(signature), signedMessage(bytes), signerSignPk)) {
    throw new CryptoError('CRYPTO_BAD_SIGNATURE', 'Team statement signature invalid', { signerId })
  }
  const statement = decodeAnyTeamStatement(bytes)
  // The wire's epoch is outside the signature, so it counts only if it equals the signed one.
  must(statement.epoch === epoch, 'epoch differs from the wire')
  return { statement, bytes }
}

const encodeV3 = (statement: TeamStatementV3): Uint8Array => utf8(canonicalJson(normalizeTeamStatementV3(statement)))

const isNewer = record({ v: integer(4) })

function mustFit(bytes: Uint8Array): void {
  must(bytes.length <= TEAM_STATEMENT_DECODER_CAP, 'above the decoder cap')
}

/**
 * The domain prefix keeps a signature made for another kind of document from being valid for a
 * statement.
 */
const signedMessage = (bytes: Uint8Array): Uint8Array => concatBytes(utf8(STATEMENT_DOMAIN), bytes)
