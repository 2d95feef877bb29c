/*
 * Connects a device to a shared folder or disconnects it. Creating makes a random folder key and
 * stores it wrapped by a key derived from the passphrase; joining unwraps that key and moves the
 * device's local vault to the folder's vault id. Both hash the passphrase and touch the folder
 * first, and change the store afterwards in one transaction, so a failure before that leaves the
 * device unchanged. Both end in the same reset, after which every item is compared with the folder
 * again.
 */
import { errorWithText } from '#core-model/error-text'
import { KdfParams } from '#contract/api/values'
import { isLongSyncPassphrase, MIN_PASSPHRASE } from '#core-model/account/sync-passphrase'
import { fromB64U, toB64, toB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { Vault } from '#core-model/records/entities'
import { deriveAccountKeys, type KdfCost, kdfFloorFor, newKdfParams } from '#crypto/kdf'
import { createVaultKey, unwrapVaultKey, wrapVaultKey } from '#crypto/keys'
import type { CryptoProvider } from '#crypto/provider'
import { PRIMARY_LOCAL_META } from '#services/vaults/personal-vault'
import type { FolderInspection } from '#services/account/sync-ports'
import type { Store } from '#store/store'
import type { StoredRecord } from '#store/types'
import { leavePushInFlight } from '../items/batch.ts'
import { KEPT_VAULTS } from '../items/kept-vaults.ts'
import { forgetDeletions } from '../items/held.ts'
import { noteJoined } from '../items/joined-records.ts'
import { asOldest } from '../items/joined-settings.ts'
import { Marks } from '../items/marks.ts'
import { restartVault } from '../items/source.ts'
import { FOLDER_KEY_VERSION } from './data-file.ts'
import { sourceOf } from './engine.ts'
import type { FolderIo } from './folder-io.ts'
import { type KeyFile, readKeyFiles, writeKeyFile } from './key-file.ts'
import { type FolderState, KnownVersions, readState, saveState } from './state.ts'

export interface SetupInput {
  io: FolderIo
  crypto: CryptoProvider
  store: Store
  passphrase: string
  location: string
  label: string
  deviceName: string
  /** The cost of hashing the passphrase for a new key file. */
  kdfCost: KdfCost
  /**
   * Gives a new key file its creation time, by which devices choose among several key files.
   */
  clock: () => number
}

export async function inspectFolder(io: FolderIo): Promise<FolderInspection> {
  // Damaged or incomplete key files are left out, so a folder that has only such files counts as
  // one without sync.
  const [first] = await readKeyFiles(io)
  return { joins: first !== undefined, createdAt: first?.createdAt ?? null }
}

/** Creates the folder's key and stores it there, encrypted with the passphrase. */
export async function createFolderSync(input: SetupInput): Promise<FolderState> {
  const { io, crypto, store, passphrase, kdfCost, clock } = input
  if (!isLongSyncPassphrase(passphrase))
    throw internalError(
      'FOLDER_SYNC_WEAK_PASSPHRASE',
      `The sync passphrase needs at least ${MIN_PASSPHRASE} characters`,
    )
  if ((await inspectFolder(io)).joins) throw errorWithText('FOLDER_SYNC_EXISTS')
  // The folder takes over the id of this device's vault, so nothing has to move here. Only devices
  // that join later change their ids.
  const { id: vaultId } = await vaultToCarry(store)
  const kdf = newKdfParams(crypto, kdfCost)
  const key = createVaultKey(crypto)
  // The vault id and key version given here must be the same in openKeyFile, or the key cannot be
  // unwrapped.
  const wrapped = await withPassphrase(input, kdf, (kek) => wrapVaultKey(crypto, kek, vaultId, FOLDER_KEY_VERSION, key))
  const keyFile = { velmarchFolderSync: 1, vaultId, createdAt: clock(), kdf, wrappedKey: toB64U(wrapped) } as const
  // Written before the state is saved. If this fails, the device does not believe that it syncs;
  // if only the transaction fails, the folder can still be joined with the same passphrase.
  await writeKeyFile(io, crypto, keyFile)
  const state = newState(input, keyFile, key)
  await store.transaction((inner) => begin(inner, state))
  return state
}

/** Uses the existing key, and gives this device's vault the folder's id. */
export async function joinFolderSync(input: SetupInput): Promise<FolderState> {
  const { io, store } = input
  const [keyFile] = await readKeyFiles(io)
  if (!keyFile) throw errorWithText('NOT_FOUND_noFolderSync')
  const { vaultId } = keyFile
  // Done outside the transaction, since hashing is slow by design and a wrong passphrase must not
  // change the store.
  const key = await openKeyFile(input, keyFile)
  const state = newState(input, keyFile, key)
  await store.transaction(async (inner) => {
    // A device that created this folder or joined it before already has a vault with this id. It
    // is used as it is, without a move.
    const known = (await inner.listVaults()).find(({ id }) => id === vaultId)
    const vault = known ?? (await vaultToCarry(inner))
    if (vault.kind !== 'local') throw errorWithText('CONFLICT_folderVault')
    // Read before the move, which copies these records and then deletes the old vault.
    const items = await inner.listItems({ vaultId: vault.id })
    if (!known) await moveVault(inner, vault, items, vaultId)
    await noteJoined(inner, items)
    // Comes last, so that the items are already in the vault whose sync starts over.
    await begin(inner, state)
  })
  return state
}

/** All items stay on the device, and all files in the folder. */
export async function leaveFolderSync(store: Store): Promise<void> {
  await store.transaction(async (inner) => {
    const state = await readState(inner)
    // Without a saved state there is nothing to reset, and leaving twice does no harm.
    if (state) await resetSync(inner, state.vaultId)
    await saveState(inner, null)
  })
}

/** Skips a vault that was kept from an account: the person may sign in to it again. */
async function vaultToCarry(store: Store): Promise<Vault> {
  // Object turns a missing entry into an empty object, so that the lookup below works when no
  // vault was kept.
  const kept = Object(await store.meta.get(KEPT_VAULTS))
  const local = (await store.listVaults()).filter(({ kind }) => kind === 'local')
  // With local vaults a and b, of which a was kept, b is chosen. If a is the only one, it is used
  // after all.
  const vault = local.find(({ id }) => !Object.hasOwn(kept, id)) ?? local[0]
  if (!vault) throw internalError('NOT_FOUND', 'There is no local vault to sync')
  return vault
}

async function openKeyFile(input: SetupInput, { vaultId, kdf, wrappedKey }: KeyFile): Promise<Uint8Array> {
  return withPassphrase(input, kdf, (kek) => {
    try {
      return unwrapVaultKey(input.crypto, kek, vaultId, FOLDER_KEY_VERSION, fromB64U(wrappedKey))
    } catch {
      throw internalError('FOLDER_SYNC_WRONG_PASSPHRASE', 'The sync passphrase does not open this folder')
    }
  })
}

/**
 * Anybody who can write to the folder can set the hashing cost. Too low a cost would make the passphrase easy to guess,
 * too high a cost would use up the memory.
 */
async function withPassphrase<Result>(
  { crypto, passphrase, kdfCost }: SetupInput,
  kdf: KeyFile['kdf'],
  run: (kek: Uint8Array) => Result,
): Promise<Result> {
  const { opslimit, memlimit } = KdfParams.shape
  // Has to come before the derivation, which would already spend the memory. A cost equal to the
  // limit is allowed; the lower bound is passed to the derivation as a floor.
  if (kdf.opslimit > opslimit.maxValue! || kdf.memlimit > memlimit.maxValue!)
    throw internalError('VALIDATION', 'The key file of this folder asks for more work than Velmarch allows')
  const { kek, authKey } = await deriveAccountKeys(crypto, passphrase, kdf, kdfFloorFor(kdfCost))
  // Only the wrapping key is needed here, so the other derived key is wiped at once.
  authKey.fill(0)
  try {
    // The callback must be synchronous and must not keep the key: it is overwritten with zeros as
    // soon as the callback returns or throws.
    return run(kek)
  } finally {
    kek.fill(0)
  }
}

/**
 * The device id is new each time, so a device that joins again counts as another one, and its
 * numbering can start at 1 without clashing with its earlier files. The clock may start at 0,
 * because reading the folder raises it to the highest value found there.
 */
function newState({ location, label, deviceName }: SetupInput, keyFile: KeyFile, key: Uint8Array): FolderState {
  return {
    vaultId: keyFile.vaultId,
    key: toB64(key),
    deviceId: newId(),
    deviceName,
    location,
    label,
    nextSeq: 1,
    nextSnap: 1,
    looseSegments: 0,
    clock: 0,
    push: null,
    seenFile: null,
    lastReadAt: null,
    lastWriteAt: null,
    keyFile,
    missingSince: null,
  }
}

/** Compares every item with the folder's version. */
async function begin(store: Store, state: FolderState): Promise<void> {
  await resetSync(store, state.vaultId)
  // Versions noted during an earlier connection say nothing about this folder.
  await new KnownVersions(store).clear(store)
  await restartVault(store, state.vaultId, sourceOf(state.deviceId))
  await saveState(store, state)
}

/**
 * Shared by joining and leaving, so that no position, noted deletion or unfinished push carries
 * over from one connection to the next.
 */
async function resetSync(store: Store, vaultId: string): Promise<void> {
  await store.cursors.set(vaultId, '0')
  await forgetDeletions(store, vaultId)
  await leavePushInFlight(store)
}

async function moveVault(store: Store, vault: Vault, items: readonly StoredRecord[], id: string): Promise<void> {
  // The vault has to exist under its new id before items refer to it.
  await store.upsertVault({ ...vault, id, kind: 'local', teamId: null, permission: 'owner' })
  await store.outbox.ackVault(vault.id)
  await store.putItems(
    items.map((item) => ({ entity: asOldest({ ...item, vaultId: id }), options: { isMoved: true } })),
  )
  const marks = new Marks(store)
  await marks.moveVault(vault.id, id)
  await marks.save()
  // Otherwise the entry for the primary vault would name one that is deleted in the next step.
  if ((await store.meta.get(PRIMARY_LOCAL_META)) === vault.id) await store.meta.set(PRIMARY_LOCAL_META, id)
  await store.deleteVault(vault.id)
  // Maps the old id to the new one for listeners of the store, so that running sessions can
  // follow.
  store.noteMoves(new Map([[vault.id, id]]))
}
