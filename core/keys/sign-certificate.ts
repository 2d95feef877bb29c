/*
 * Builds an OpenSSH certificate by hand: it checks the request, reads both keys, writes the fields
 * in wire order, and appends the authority's signature over them. A bad field or an unsupported
 * key ends in `refusal`, which names the field at fault. The small functions at the end encode
 * values for the wire.
 */
import { randomBytes } from 'node:crypto'
import { CA_CLOCK_SKEW_MS, CA_MAX_VALIDITY_SEC, validateCertSign } from '#core-model/keys/certificates'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import { certificateType, readCertificate } from '../ssh/certificate.ts'
import { SshReader, sshString, uint32 } from '../ssh/wire.ts'
import { readKeyFile } from './key-file.ts'
import { keyFacts, publicLine } from './key-types.ts'
import { signWith } from './private-key.ts'
import { readPublicLine } from './public-line.ts'

type Request = Params<'keys.signCert'>

const SMALLEST_RSA_BITS = 2048
/**
 * The serial is an unsigned 64-bit number on the wire, beyond what a JavaScript number holds
 * exactly, hence the BigInt.
 */
const LARGEST_SERIAL = 2n ** 64n - 1n

/** Signs a certificate for a key with the key of a certificate authority. */
export async function signCertificate(request: Request): Promise<Result<'keys.signCert'>> {
  // Comes first, so that a bad field is refused before the authority's key is decrypted.
  checkFields(request)
  const subject = await acceptKey('publicKey', () => readPublicLine(request.publicKey))
  const authority = await acceptKey('caPrivateKey', () => readKeyFile(request.caPrivateKey).open(request.caPassphrase))
  const keyType = new SshReader(subject.blob).text()
  // The order of the fields is fixed by the format. The subject's blob begins with its own type,
  // which the certificate type replaces, so that string is cut off: for `ssh-ed25519` these are 4
  // + 11 = 15 bytes. The 32 random bytes make two certificates for the same request differ.
  // Extensions are flags with empty data, without duplicates and sorted by name.
  const signed = Buffer.concat([
    sshString(certificateType(keyType)),
    sshString(randomBytes(32)),
    subject.blob.subarray(sshString(keyType).length),
    uint64(BigInt(request.serial)),
    uint32(request.certType === 'host' ? 2 : 1),
    sshString(request.keyId),
    list(request.principals.map(sshString)),
    uint64(seconds(request.validAfter)),
    uint64(seconds(request.validBefore)),
    list(optionsOf(request)),
    list([...new Set(request.extensions)].toSorted().flatMap((name) => [sshString(name), sshString('')])),
    sshString(''),
    sshString(authority.blob),
  ])
  // The signature covers exactly these bytes. Building them a second time would draw new random
  // bytes and invalidate it.
  const blob = Buffer.concat([signed, sshString(signWith(authority, signed, 'rsa-sha2-512'))])
  // The info is read back from the finished certificate, so it describes what was encoded, not
  // what was requested.
  return { certificate: publicLine(blob, subject.comment), info: readCertificate(blob).info }
}

function checkFields({ serial, validAfter, validBefore, maxValiditySec, ...request }: Request): void {
  if (BigInt(serial) > LARGEST_SERIAL) throw refusal('serial')
  if (maxValiditySec > CA_MAX_VALIDITY_SEC) throw refusal('maxValiditySec')
  // If the skew were 300 s and the limit 3600 s, a span of 3900 s would count as 3600, while one
  // of 3500 s would stay as it is.
  const wholeSec = (validBefore - validAfter) / 1000
  // Certificates start early, for hosts whose clocks are behind. That part does not count towards the limit.
  const validitySec = wholeSec > maxValiditySec ? wholeSec - CA_CLOCK_SKEW_MS / 1000 : wholeSec
  const rules = { forceCommand: '', sourceAddress: '', extensions: [], ...request, validitySec, maxValiditySec }
  const [field] = Object.keys(validateCertSign(rules))
  // `validity` is no field of the request, so the end of the period is named instead.
  if (field) throw refusal(field === 'validity' ? 'validBefore' : field)
}

async function acceptKey<Key extends { blob: Buffer }>(
  field: 'publicKey' | 'caPrivateKey',
  read: () => Key | Promise<Key>,
): Promise<Key> {
  // Taking a function lets this catch both what a reader throws at once and what it rejects with
  // later. Errors other than `KEY_UNSUPPORTED` pass through unchanged.
  try {
    const key = await read()
    const { keyType, bits } = keyFacts(key.blob)
    if (keyType === 'rsa' && bits < SMALLEST_RSA_BITS) throw refusal(field)
    return key
  } catch (error) {
    if (error instanceof RpcError && error.kind === 'KEY_UNSUPPORTED') throw refusal(field)
    throw error
  }
}

function refusal(field: string): RpcError {
  return new RpcError('INVALID_PARAMS', `The certificate cannot be signed with this ${field}`, { field })
}

/** Each value is a string inside a string. Servers require them sorted by name. */
function optionsOf({ forceCommand, sourceAddress }: Request): Buffer[] {
  // The entries keep the order written here, so a new option must be inserted at its place by
  // name.
  const options = Object.entries({ 'force-command': forceCommand, 'source-address': sourceAddress })
  // An empty or absent value leaves the option out.
  return options.flatMap(([name, value]) => (value ? [sshString(name), sshString(sshString(value))] : []))
}

function list(items: Buffer[]): Buffer {
  return sshString(Buffer.concat(items))
}

function uint64(value: bigint): Buffer {
  const bytes = Buffer.alloc(8)
  bytes.writeBigUInt64BE(value)
  return bytes
}

function seconds(milliseconds: number): bigint {
  // BigInt throws on a fraction, so 1999 ms must first become 1.
  return BigInt(Math.floor(milliseconds / 1000))
}
