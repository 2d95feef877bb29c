/*
 * Handles everything a window can do with keys: generate, import, inspect, export and delete. The
 * cryptographic work happens in the core, reached through core(), and the records are kept by the
 * entity service. New keys pass through saveKey, which fills in the record and masks its secrets
 * before the answer goes to a window. Private text leaves only by way of a granted file or the
 * clipboard. For hardware keys, the core and the vault must be kept in step, which sets the order
 * of calls there.
 */
import { basename } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import type { InvokeInput } from '#contract/ipc/invoke'
import { newRecord } from '#core-model/ids'
import type { SshKey } from '#core-model/keys/credentials'
import { cutText } from '#core-model/text/cut-text'
import { internalError, isVelmarchError } from '#core-model/errors'
import { KEY_INPUT_MAX_BYTES } from '#core-model/files/file-limits'
import { isPublicKeyLine, publicKeyBody } from '#core-model/keys/public-key-line'
import { keyById } from '#services/credentials/key-export'
import type { AppContainer } from '../container/container.ts'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import { decodeText } from '../import/readers.ts'
import type { Router } from '../ipc/router.ts'
import { redactEntity } from '../ipc/secret-mask.ts'

/** Applies even if the person has turned off clearing the clipboard. */
const PRIVATE_KEY_CLIPBOARD_MAX_SEC = 60

/**
 * Leaves out the fields that saveKey sets itself, so that a caller cannot supply them.
 */
type NewKey = Omit<SshKey, keyof ReturnType<typeof newRecord> | 'type' | 'passphrase'>

/** Keys are generated, parsed and exported by the main process: a window never holds a private key. */
export function registerKeyHandlers(router: Router, container: AppContainer): void {
  const core = async () => (await container.core()).methods
  const entities = () => container.app.entities.by('person')
  // Reads the record afresh on each call, so a later call sees edits made in between.
  const stored = (id: string) => keyById(entities(), id)
  const targetVaultId = async (vaultId?: string) => vaultId ?? (await container.app.vaults.personal()).id
  /** Does not store a passphrase that was typed for this. */
  const saveKey = async (vaultId: string | undefined, key: NewKey) => {
    const base = newRecord(await targetVaultId(vaultId), Date.now())
    const label = cutText(key.label, 256)
    // The order of the spreads matters: base, label, type and passphrase come last and override
    // whatever the core returned under the same names.
    return redactEntity(await entities().save({ ...key, ...base, label, type: 'key', passphrase: null }))
  }

  router.handle('keys.generate', async ({ label, vaultId, ...request }) => {
    const { type, bits, comment, passphrase } = request
    // Only the sk- types need the further fields of the request; for others just these four are
    // passed on.
    const wanted = type.startsWith('sk-') ? request : { type, bits, comment, passphrase }
    return saveKey(vaultId, { ...(await (await core())['keys.generate'](wanted)), label, source: 'generated' })
  })

  router.handle('keys.loadSecurityKeys', async ({ pin, passphrase, vaultId }) => {
    // The passphrase is left out altogether when it is empty, and not sent as an empty value.
    const { keys } = await (await core())['keys.loadSecurityKeys']({ pin, ...(passphrase && { passphrase }) })
    const saved = await entities().list('key', await targetVaultId(vaultId))
    // Compares only the key bodies, so a saved key is recognised even if its comment differs.
    const bodies = new Set(saved.map(({ publicKey }) => publicKeyBody(publicKey)))
    const added = []
    for (const key of keys) {
      if (bodies.has(publicKeyBody(key.publicKey))) continue
      // Also catches a key that the device lists twice. With three keys of which one is already
      // saved, two are added and skipped is 1.
      bodies.add(publicKeyBody(key.publicKey))
      added.push(await saveKey(vaultId, { ...key, label: key.comment || 'Security key', source: 'imported' }))
    }
    return { added, skipped: keys.length - added.length }
  })

  router.handle('keys.installOnHost', async ({ keyId: id, hostId, jobId }) => {
    const { publicKey } = await stored(id)
    if (publicKey.trim() === '') throw errorWithText('VALIDATION_noPublicHalf', { id })
    return (await container.sessions()).installKeyOnHost(hostId, publicKey, jobId)
  })

  router.handle('keys.import', async (input) => {
    // Data passed directly takes precedence over a file path.
    const data = await keyText(input, container.options.home)
    const key = await (await core())['keys.parse']({ data, passphrase: input.passphrase })
    // Cuts the input to its first line. An absent public key gives an empty line, which skips the
    // comparison below, while one that was given but is unreadable is an error.
    const line = input.publicKey === undefined ? '' : firstLine(input.publicKey)
    if (input.publicKey !== undefined && !isPublicKeyLine(line)) throw errorWithText('VALIDATION_notPub')
    // Can compare only if the private key file reveals its public half. Otherwise the given line
    // is accepted and stored as it is.
    if (line && key.publicKey && publicKeyBody(line) !== publicKeyBody(key.publicKey))
      throw errorWithText('VALIDATION_otherPub')
    // The label falls back from the given one to the key's comment, then to the file name, so ~/id
    // without a comment becomes id. The private key is stored in the core's normalized form if
    // there is one.
    return saveKey(input.vaultId, {
      ...key,
      label: input.label ?? (key.comment || basename(input.filePath ?? 'Imported key')),
      privateKey: key.normalizedPrivateKey ?? data,
      publicKey: key.publicKey || line,
      source: 'imported',
    })
  })

  router.handle('keys.parse', async (input) => {
    const data = await keyText(input, container.options.home)
    if (!isPublicKeyLine(data)) {
      // An empty passphrase from a form field means none.
      const key = await (await core())['keys.parse']({ data, passphrase: input.passphrase || undefined })
      return { ...key, kind: 'private' as const }
    }
    const publicKey = firstLine(data)
    const { keyType, bits, sha256 } = await (await core())['keys.fingerprint']({ publicKey })
    // Everything after the type and the body is the comment, which may contain spaces:
    // "ssh-ed25519 AAAA ann laptop" gives "ann laptop".
    const comment = publicKey.split(/\s+/).slice(2).join(' ')
    return { kind: 'public' as const, keyType, bits, publicKey, fingerprintSha256: sha256, comment, encrypted: false }
  })
  router.handle('keys.parseCert', async (input) => (await core())['keys.parseCert'](input))

  router.handle('keys.derivePublic', async ({ keyId: id }) => {
    const key = await stored(id)
    // The usual case: the public half is stored already, and the core is not needed.
    if (key.publicKey.trim()) return { publicKey: key.publicKey }
    // A hardware key has no private text here to derive anything from.
    if (key.keyType === 'hardware' || !key.privateKey) throw errorWithText('VALIDATION_publicHalf', { id })
    const { publicKey } = await (
      await core()
    )['keys.parse']({ data: key.privateKey, passphrase: key.passphrase ?? undefined })
    if (!publicKey) throw errorWithText('VALIDATION_publicHalf', { id })
    // Reads the record again, because it may have been edited while the core was working, and
    // saving the earlier copy would undo that edit.
    await entities()
      .save({ ...(await stored(id)), publicKey })
      .catch((error: unknown) => {
        // A member who can only view the vault may still use the key.
        if (!isVelmarchError(error, 'PERMISSION_DENIED')) throw error
      })
    return { publicKey }
  })

  const privateText = (keyId: string, passphrase: string | undefined) =>
    container.app.keys.exportPrivate(keyId, {
      passphrase,
      // Called back by exportPrivate when the text has to be encrypted with the new passphrase,
      // since only the core can do that.
      reencrypt: async (privateKey, newPassphrase) =>
        (await (await core())['keys.changePassphrase']({ privateKey, newPassphrase })).privateKey,
    })
  router.handle('keys.exportPublic', async ({ keyId: id, filePath }, { senderId }) => {
    const line = (await stored(id)).publicKey.trim()
    if (!line) throw errorWithText('VALIDATION_cannotExport', { id })
    // A public key may be read by others, hence mode 644; the private export below passes no mode
    // and gets the stricter default, 600.
    await writeChosenFile(container, container.saveGrants.take(senderId, filePath), `${line}\n`, 0o644)
  })
  router.handle('keys.exportPrivate', async ({ keyId, filePath, passphrase }, { senderId }) => {
    // Comes before the grant is taken, so that a failed export, for example for an unknown key,
    // leaves the window's chosen path usable.
    const text = await privateText(keyId, passphrase)
    await writeChosenFile(container, container.saveGrants.take(senderId, filePath), text)
  })
  router.handle('keys.copyPrivate', async ({ keyId, passphrase }) => {
    const options = { from: { itemId: keyId }, clearWithinSec: PRIVATE_KEY_CLIPBOARD_MAX_SEC }
    // The text goes from here straight to the clipboard; the window gets no copy in the answer.
    await container.app.clipboard.writeSecret(await privateText(keyId, passphrase), options)
  })

  router.handle('hwkey.list', async () => (await core())['hwkey.list']({}))
  router.handle('hwkey.generate', async ({ label, userPresence, vaultId }) => {
    const methods = await core()
    // The key exists in the hardware from this point on, before any record refers to it. The
    // record holds only its handle, and the private key stays empty.
    const made = await methods['hwkey.generate']({ label, userPresence })
    const { id, provider, publicKey, fingerprintSha256, label: comment } = made
    const key = { label, publicKey, fingerprintSha256, comment, hardware: { provider, handle: id } }
    try {
      return await saveKey(vaultId, {
        ...key,
        keyType: 'hardware',
        bits: 256,
        privateKey: '',
        encrypted: false,
        source: 'generated',
      })
    } catch (error) {
      // The error to report is why the key was not saved.
      await methods['hwkey.delete']({ id }).catch(() => {})
      // The new hardware key has been deleted by now, as without a record nothing could use or
      // remove it.
      throw error
    }
  })
  router.handle('hwkey.delete', async ({ keyId: id }) => {
    const { keyType, hardware } = await stored(id)
    // Keys with an sk part are refused too, although their type is also hardware: they have no
    // handle that could be deleted here.
    if (keyType !== 'hardware' || !hardware || hardware.sk)
      throw internalError('VALIDATION', 'Not a hardware-bound key', { id })
    // The hardware key goes first. If that fails, the record stays and the person can try again; a
    // key that is already gone is no obstacle to deleting its record.
    await (await core())['hwkey.delete']({ id: hardware.handle }).catch((error: unknown) => {
      if (!isVelmarchError(error, 'NOT_FOUND')) throw error
    })
    await entities().delete([id])
  })
}

/** Without the indentation of a key that was copied out of another file, such as YAML: ssh and OpenSSL refuse it. */
async function keyText({ data, filePath = '' }: InvokeInput<'keys.parse'>, home: string): Promise<string> {
  // The size limit applies to files only, and decodeText deals with encodings such as UTF-16.
  const text = data ?? decodeText(await readChosenFile(expandHome(filePath, home), KEY_INPUT_MAX_BYTES))
  // Removes spaces and tabs at the start of every line but keeps the line breaks, which the key
  // formats need.
  return text.replace(/^[ \t]+/gm, '')
}

/**
 * The last trimEnd removes the carriage return of a Windows line ending: "a b\r\nc" gives "a b".
 */
const firstLine = (text: string): string => text.trim().split('\n', 1)[0]!.trimEnd()
