/*
 * Adds a public key to an account's authorized_keys file over SFTP. The key is first reduced to
 * one checked line, then the folder is made if it is missing and the file is read, so that a key
 * already there is not added twice. Keys are compared by type and data alone, and the result tells
 * the caller what had to be created.
 */
import { errorWithText } from '#core-model/error-text'
import { unlessMissing } from '#core-model/errors'
import { isPublicKeyLine } from '#core-model/keys/public-key-line'
import { decodeBase64, encodeBase64 } from '#rpc/base64'
import type { CoreClient } from '#rpc/client'
import { joinPath } from './remote-files.ts'

const MAX_AUTHORIZED_KEYS_BYTES = 1024 * 1024
const KEY_TYPE =
  /^(?:(?:ssh-(?:ed25519|rsa|dss)|ecdsa-sha2-nistp\d+)(?:-cert-v01@openssh\.com)?|sk-(?:ssh-ed25519|ecdsa-sha2-nistp256)(?:-cert-v01)?@openssh\.com)$/

export interface KeyInstallation {
  outcome: 'added' | 'present'
  createdDir: boolean
  createdFile: boolean
}

/** Only appends to the file. `home` is empty if the channel did not report it. */
export async function installKeyOverSftp(
  core: CoreClient,
  sftpId: string,
  home: string,
  publicKey: string,
): Promise<KeyInstallation> {
  const line = plainPublicKeyLine(publicKey)
  const target = { kind: 'sftp', sftpId } as const
  const folder = home ? joinPath(home, '.ssh') : '.ssh'
  const path = joinPath(folder, 'authorized_keys')

  const createdDir = !(await unlessMissing(core.request('fs.stat', { target, path: folder })))
  if (createdDir) await core.request('fs.mkdir', { target, path: folder, mode: 0o700 })
  const file = await unlessMissing(core.request('fs.readFile', { target, path, maxBytes: MAX_AUTHORIZED_KEYS_BYTES }))
  // The key might stand beyond the part that was read, so a file over the limit is refused before
  // anything is written.
  if (file?.truncated) throw errorWithText('VALIDATION_authorizedKeys')
  const createdFile = !file
  const content = decodeBase64(file?.data ?? '').toString()
  if (authorizedKeysHas(content, line)) return { outcome: 'present', createdDir, createdFile }

  const data = encodeBase64(Buffer.from(authorizedKeyAddition(content, line)))
  const mode = createdFile ? 0o600 : undefined
  await core.request('fs.writeFile', { target, path, data, mode, overwrite: false, append: true })
  return { outcome: 'added', createdDir, createdFile }
}

/** The key as a single line without options, so that nothing else can get into the file. */
export function plainPublicKeyLine(publicKey: string): string {
  const line = firstLine(publicKey)
  if (isPublicKeyLine(line)) return line.replace(/\s+/g, ' ')
  throw errorWithText('VALIDATION_publicKeyLine')
}

/** Whether the key is there, with any comment and options. */
function authorizedKeysHas(content: string, publicKey: string): boolean {
  const wanted = identityOf(firstLine(publicKey))
  return wanted !== undefined && content.split('\n').some((line) => identityOf(line) === wanted)
}

function authorizedKeyAddition(content: string, publicKey: string): string {
  // A last line without a line break would run into the new key: after "a" the addition is a
  // break, the key and a break, after "a" with its break just the key and a break.
  return `${content === '' || content.endsWith('\n') ? '' : '\n'}${firstLine(publicKey)}\n`
}

function firstLine(text: string): string {
  return text.trim().split('\n')[0]!.trim()
}

/**
 * Options before the type and a comment after the data are ignored: "no-pty ssh-rsa AAAA me" gives
 * "ssh-rsa AAAA". The last word is not tried as a type, so a match has a word after it. Blank and
 * commented lines give undefined.
 */
function identityOf(line: string): string | undefined {
  const words = line.trim().split(/\s+/)
  const at = words.slice(0, -1).findIndex((word) => KEY_TYPE.test(word))
  return at < 0 || words[0]!.startsWith('#') ? undefined : `${words[at]} ${words[at + 1]}`
}
