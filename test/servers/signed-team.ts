/*
 * Plays the part of the members' devices in a team: creates vault keys, seals them for people, and
 * signs the statements that say who may do what. A team starts with a statement of version 2,
 * which one of version 3 can follow. From then on, changes take one path: `draft` fetches the
 * newest statement and derives its successor, a callback edits it, and `post` signs and sends it.
 * Each statement needs the hash of the one before, so changes to a team must run one after the
 * other.
 */
import { fromB64U, toB64U } from '#core-model/bytes'
import { newId } from '#core-model/ids'
import { nextDraft } from '#crypto/checker/drafts'
import { createVaultKey } from '#crypto/keys'
import { openSealedVaultKey, publicKeyFingerprint, sealVaultKeyForMember } from '#crypto/member-keys'
import { createSodiumProvider } from '#crypto/sodium'
import { decodeAnyTeamStatement, signAnyTeamStatement, teamStatementHash } from '#crypto/statements/codec'
import type { TeamStatementV2 } from '#crypto/statements/statement-v2'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import { vaultKeyCommitment } from '#crypto/statements/vault-key-commitment'
import { sealVaultName } from '#sync/client/vault-name'
import type { Person } from './account-server.ts'

const crypto = await createSodiumProvider()
/**
 * Remembers nothing: each sealing finds no earlier keys of the recipient, and what it stores is
 * dropped.
 */
const NO_PINS = { get: async () => undefined, put: async () => {} }

export interface TeamVault {
  id: string
  /** The key of each version, starting with 1. */
  keys: Uint8Array[]
}

/** "ok", or the code of the error. */
export const codeOf = (answer: Promise<unknown>): Promise<string> =>
  answer.then(
    () => 'ok',
    ({ code }) => code,
  )

export const fingerprintOf = ({ userKeys }: Person): string => publicKeyFingerprint(userKeys.boxPk, userKeys.signPk)

/** Creates and seals a vault's key, in the form of the request for a new vault. */
export async function newVault(maker: Person, name: string, others: Person[] = []) {
  // The id is chosen here and not by the server, because the sealed keys and the sealed name are
  // bound to it before the request is made.
  const [id, key] = [newId(), createVaultKey(crypto)]
  const vault: TeamVault = { id, keys: [key] }
  const keys = await Promise.all(
    [maker, ...others].map(async (person) => {
      // The new vault has a single key, so there is exactly one envelope for each person.
      const [envelope] = await sealedFor(maker, vault, person)
      return { ...envelope!, userId: person.userId, keyVersion: 1 as const }
    }),
  )
  return { vault, body: { id, encName: sealVaultName(crypto, key, 1, id, name), keys } }
}

/** Seals all versions of a vault's key for one person. */
export function sealedFor(sender: Person, { id: vaultId, keys }: TeamVault, { userId, userKeys }: Person) {
  // Versions start with 1 but the array with 0: for two keys, the envelopes carry the versions 1
  // and 2, in this order.
  return Promise.all(
    keys.map(async (vaultKey, index) => {
      const { sealed, signature } = await sealVaultKeyForMember(crypto, {
        vaultKey,
        vaultId,
        keyVersion: index + 1,
        pins: NO_PINS,
        recipient: { userId, boxPk: userKeys.boxPk, signPk: userKeys.signPk },
        senderSignSk: sender.userKeys.signSk,
      })
      return {
        keyVersion: index + 1,
        senderUserId: sender.userId,
        wrapped: toB64U(sealed),
        signature: toB64U(signature),
      }
    }),
  )
}

/** Fetches and opens the keys of a vault for a person; empty if the server does not list the vault. */
export async function keysFor(person: Person, vaultId: string, sender: Person): Promise<Uint8Array[]> {
  // The sender's public key comes from the `sender` argument and not from the server's answer, so
  // the caller has to know who sealed the keys. The result keeps the order of the server's list.
  const vault = (await person.api['vaults.list']()).find(({ id }) => id === vaultId)
  return (vault?.keys ?? []).map(({ keyVersion, wrapped, signature }) =>
    openSealedVaultKey(crypto, {
      vaultId,
      keyVersion,
      recipientUserId: person.userId,
      recipientKeys: person.userKeys,
      sealed: fromB64U(wrapped),
      signature: fromB64U(signature ?? ''),
      sender: { userId: sender.userId, signPk: sender.userKeys.signPk },
    }),
  )
}

/** Creates a team with one vault and a signed statement of version 2, like its owner's device does. */
export async function createFirstTeam(owner: Person) {
  // The vault is made before the team because the request that creates the team contains it. The
  // statement can only follow afterwards, since it names the id that the server returns.
  const { vault, body } = await newVault(owner, 'Servers')
  const { id: teamId, name } = await owner.api['teams.create']({ body: { name: 'Ops', vault: body } })
  const { userId: ownerId } = owner
  const members = [{ userId: ownerId, fp: fingerprintOf(owner), role: 'owner' as const }]
  const first: TeamStatementV2 = {
    v: 2,
    teamId,
    epoch: 1,
    name,
    ownerId,
    issuedAt: Date.now(),
    prev: null,
    members,
    vaults: [{ vaultId: vault.id, keyVersion: 1, access: [], logging: true }],
    transferTo: null,
    formerOwners: [],
    recordSessions: false,
  }
  // The signed form is also returned, because the next statement needs the hash of exactly these
  // bytes.
  const signed = signAnyTeamStatement(crypto, first, ownerId, owner.userKeys.signSk)
  await owner.api['teams.statements.post']({ params: { id: teamId }, body: signed })
  return { teamId, vault, first, signed }
}

/** The same with a statement of version 3. */
export async function createSignedTeam(owner: Person) {
  const { teamId, vault, first, signed } = await createFirstTeam(owner)
  const { userId: ownerId } = owner
  // Takes over the team's name, owner and vault from epoch 1 and becomes epoch 2. `prev` is the
  // hash of the signed body, decoded from its text form.
  const upgraded: TeamStatementV3 = {
    ...first,
    v: 3,
    authz: 2,
    catalogue: 1,
    epoch: 2,
    signedBy: ownerId,
    signerRev: 1,
    prev: teamStatementHash(fromB64U(signed.body)),
    members: first.members.map((member) => ({ ...member, confirmedBy: ownerId })),
    removed: [],
    roles: [],
    deletedVaults: [],
    closedVersions: [],
    policy: { items: [] },
    governance: { adminsMayDeleteVaults: true, deleteApproval: false, relaxApproval: false, relaxDelayMinutes: 0 },
    vaults: [{ ...first.vaults[0]!, legacyThrough: 0, keyCommits: [commitmentOf(vault, 1)] }],
  }
  await post(owner, upgraded)
  return { teamId, vault }
}

/**
 * Version 1 is at index 0. A version for which the vault has no key makes this fail.
 */
export const commitmentOf = ({ id, keys }: TeamVault, version: number) => ({
  k: version,
  c: vaultKeyCommitment(id, version, keys[version - 1]!),
})

/**
 * The signer is the given person, whatever `signedBy` says, so the two have to match.
 */
export function post(person: Person, statement: TeamStatementV3) {
  const body = signAnyTeamStatement(crypto, statement, person.userId, person.userKeys.signSk)
  return person.api['teams.statements.post']({ params: { id: statement.teamId }, body })
}

/** The next statement of a team, based on the server's current state. */
export async function draft(
  person: Person,
  teamId: string,
  edit: (statement: TeamStatementV3) => void,
): Promise<TeamStatementV3> {
  const { latestEpoch } = await person.api['teams.chain.get']({ params: { id: teamId } })
  // Asks only for what follows the epoch before the last: if the latest is 5, `after` is 4 and the
  // answer starts with statement 5. `full` is needed for its body.
  const { statements } = await person.api['teams.statements.list']({
    params: { id: teamId },
    query: { after: latestEpoch - 1, full: true },
  })
  const bytes = fromB64U(statements[0]!.body!)
  const head = decodeAnyTeamStatement(bytes)
  if (head.v !== 3) throw new Error('the team is not upgraded')
  // The hash is made from the received bytes, not from a new encoding of `head`. The time never
  // lies before that of the previous statement, even if this clock is behind: with 1000 there and
  // 990 here, it is 1000.
  const next = nextDraft(head, teamStatementHash(bytes), Math.max(Date.now(), head.issuedAt), person.userId)
  // The callback changes the draft in place; what it returns is ignored.
  edit(next)
  return next
}

/**
 * Two calls at the same time would start from the same latest statement and produce two successors
 * for it, so await each one.
 */
export const amend = async (person: Person, teamId: string, edit: (statement: TeamStatementV3) => void) =>
  post(person, await draft(person, teamId, edit))

/** Invites a person, who joins, and signs a statement that includes them. */
export async function join(owner: Person, teamId: string, person: Person, role: 'admin' | 'member' = 'member') {
  const { token } = await owner.api['teams.invites.create']({ params: { id: teamId }, body: { email: person.email } })
  await person.api['invites.accept']({ params: { token } })
  // Accepting the invitation does not change the signed list of members; only this statement adds
  // the person, with the fingerprint of their own keys.
  await amend(owner, teamId, ({ members }) =>
    members.push({ userId: person.userId, fp: fingerprintOf(person), role, confirmedBy: owner.userId }),
  )
}

/** Signs access to a vault, and shares its keys. */
export async function share(
  owner: Person,
  teamId: string,
  vault: TeamVault,
  { person, ...grant }: { person: Person; permission: 'edit' | 'view'; expiresAt?: number },
) {
  // The statement comes first, so that the access is already signed when the keys are handed over.
  // Fails if the team's statement does not contain the vault.
  await amend(owner, teamId, ({ vaults }) =>
    vaults.find(({ vaultId }) => vaultId === vault.id)!.access.push({ userId: person.userId, ...grant }),
  )
  // Includes the older versions of the key, not only the newest.
  await owner.api['vaults.members.grant']({
    params: { id: vault.id, userId: person.userId },
    body: { ...grant, keys: await sealedFor(owner, vault, person) },
  })
}

/** Saves an item in a vault with its newest key. */
export function save({ api }: Person, { id: vaultId, keys }: TeamVault, data: string, type: 'host' | 'group' = 'host') {
  // The number of keys is also the newest version: with two keys, the item is marked with version
  // 2. `data` is sent as given, without encryption here. The new id makes each call create another
  // item.
  const change = { id: newId(), vaultId, type, baseRevision: '0', keyVersion: keys.length, deleted: false, data }
  return api['sync.push']({ body: { idempotencyKey: newId(), changes: [change] } })
}

/** Everything that the person can read in a vault; empty without access. */
export async function read({ api }: Person, { id }: TeamVault) {
  // Cursor 0 asks from the beginning. The data is returned as the server sent it, not decrypted.
  const { items } = await api['sync.pull']({ body: { cursors: { [id]: '0' } } })
  return items.map(({ data }) => data)
}

/** Confirms the person's identity for changes that require it. */
export const stepUp = ({ api, authKey }: Person) => api['auth.stepUp']({ body: { authKey } })
