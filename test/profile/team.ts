import type { CheckContext } from '#crypto/checker/change'
import { authorizeChange } from '#crypto/checker/check'
import { nextDraft } from '#crypto/checker/drafts'
import { publicKeyFingerprint } from '#crypto/member-keys'
import { createSodiumProvider } from '#crypto/sodium'
import type { TeamStatementV3, Vault } from '#crypto/statements/statement-v3'

export const provider = await createSodiumProvider()

/** An id that sorts by its number. */
export const uuid = (number: number): string => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`

export const DAY = 24 * 60 * 60 * 1000

export type Person = ReturnType<typeof newPerson>

export function newPerson(number: number) {
  const box = provider.boxKeypair()
  const { publicKey: signPk, secretKey: signSk } = provider.signKeypair()
  const fp = publicKeyFingerprint(box.publicKey, signPk)
  return { userId: uuid(number), fp, boxPk: box.publicKey, boxSk: box.secretKey, signPk, signSk }
}

export const owner = newPerson(1)
export const admin = newPerson(2)
export const member = newPerson(3)
export const guest = newPerson(4)

export const VAULT = uuid(100)
export const commitment = (letter: string): string => letter.repeat(43)

export const newVault = (vaultId: string, changes: Partial<Vault> = {}): Vault => ({
  vaultId,
  keyVersion: 1,
  legacyThrough: 0,
  keyCommits: [{ k: 1, c: commitment('a') }],
  access: [],
  logging: false,
  ...changes,
})

/**
 * A team with signed policies: an owner, an admin, two members, and a vault that the admin can edit and one member can
 * read.
 */
export const team: TeamStatementV3 = {
  v: 3,
  authz: 2,
  catalogue: 1,
  teamId: uuid(9),
  epoch: 7,
  name: 'Operations',
  ownerId: owner.userId,
  issuedAt: Date.UTC(2026, 0, 1),
  signedBy: owner.userId,
  signerRev: 1,
  prev: 'a'.repeat(64),
  members: [
    { userId: owner.userId, fp: owner.fp, role: 'owner', confirmedBy: owner.userId },
    { userId: admin.userId, fp: admin.fp, role: 'admin', confirmedBy: owner.userId },
    { userId: member.userId, fp: member.fp, role: 'member', confirmedBy: owner.userId },
    { userId: guest.userId, fp: guest.fp, role: 'member', confirmedBy: owner.userId },
  ],
  removed: [],
  roles: [],
  governance: {
    adminsMayDeleteVaults: true,
    deleteApproval: false,
    relaxApproval: false,
    relaxDelayMinutes: 0,
  },
  vaults: [
    newVault(VAULT, {
      access: [
        { userId: admin.userId, permission: 'edit' },
        { userId: member.userId, permission: 'view' },
      ],
    }),
  ],
  deletedVaults: [],
  closedVersions: [],
  transferTo: null,
  formerOwners: [],
  recordSessions: false,
  policy: { items: [] },
}

export type Edit = (statement: TeamStatementV3) => unknown

/** The next statement of a chain, dated a minute later. */
export function signedBy(signer: Person, edit: Edit, prev = team): TeamStatementV3 {
  const draft = nextDraft(prev, 'b'.repeat(64), prev.issuedAt + 60_000, signer.userId)
  edit(draft)
  return draft
}

/** The checker's result for an edit of the team, optionally after another edit. Ids are shortened to their number. */
export function verdict(signer: Person, edit: Edit, before?: Edit, context?: CheckContext): string {
  const prev = structuredClone(team)
  before?.(prev)
  const next = signedBy(signer, edit, prev)
  const refusal = authorizeChange(prev, next, signer.userId, { side: 'device', signerFp: signer.fp, ...context })
  if (!refusal) return 'allowed'
  const path = refusal.path.replaceAll(/0{8}-0000-4000-8000-0*(?=\d)/g, '')
  return `${refusal.rule} ${path}: ${refusal.message}`
}

export const edits =
  (...all: Edit[]): Edit =>
  (statement) =>
    all.forEach((edit) => edit(statement))

/** Removes the member at this index with all access, and adds a tombstone. */
export const drop =
  (index: number): Edit =>
  (statement) => {
    const { userId, fp } = statement.members.splice(index, 1)[0]!
    statement.removed.push({ userId, fp })
    for (const vault of statement.vaults) vault.access = vault.access.filter((row) => row.userId !== userId)
  }

export const rotate: Edit = ({ vaults }) => {
  for (const vault of vaults) vault.keyCommits.push({ k: ++vault.keyVersion, c: commitment('b') })
}

/** Gives the first vault this many committed key versions. */
export const versions =
  (count: number): Edit =>
  ({ vaults: [vault] }) => {
    const keyCommits = Array.from({ length: count }, (_, i) => ({ k: i + 1, c: commitment('a') }))
    Object.assign(vault!, { keyVersion: count, keyCommits })
  }
