/*
 * Checks isSafetyOnly with pairs of statements. Each row edits a copy of the fixture team, in some
 * cases after a first edit that prepares the predecessor, and says whether the difference counts
 * as safety only. Several rows sit on both sides of a limit or swap the two edits, so that a rule
 * that looks in the wrong direction fails.
 */
import { expect, test } from 'vitest'
import {
  DAY,
  drop,
  edits,
  guest,
  newPerson,
  owner,
  rotate,
  signedBy,
  team,
  versions,
  type Edit,
} from '../../../test/profile/team.ts'
import { isSafetyOnly } from './safety-only.ts'

const view =
  (index: number, days: number): Edit =>
  ({ vaults: [vault], issuedAt }) =>
    Object.assign(vault!.access[index]!, { permission: 'view', expiresAt: issuedAt + days * DAY })
/**
 * Replaces the whole item list, so that two calls for the same key differ only in its value.
 */
const policy =
  (key: string, value: string): Edit =>
  (s) =>
    (s.policy.items = [{ key, value, mode: 'locked' }])
/**
 * Someone outside the fixture team, who joins in place of a removed member or has an earlier
 * tombstone.
 */
const invited = newPerson(5)

test.each<[boolean, string, Edit, Edit?]>([
  [false, 'nothing', () => {}],
  [true, 'a plain member removed', drop(2)],
  [false, 'an admin removed', drop(1)],
  [false, 'a removal without its tombstone', edits(drop(2), (s) => (s.removed = []))],
  [
    false,
    'a member exchanged for another',
    edits(drop(2), (s) => s.members.push({ ...s.members[2]!, userId: invited.userId })),
  ],
  [
    false,
    'a tombstone dropped',
    edits(drop(2), (s) => s.removed.shift()),
    (s) => s.removed.push({ userId: invited.userId, fp: guest.fp }),
  ],
  [true, 'a rotation', rotate, versions(49)],
  [false, 'a rotation of a vault with 50 commitments', rotate, versions(50)],
  [true, 'access taken away', (s) => s.vaults[0]!.access.pop()],
  [true, 'access narrowed', view(0, 7)],
  [false, 'access made longer', view(1, 8), view(1, 7)],
  [false, 'access given', edits(rotate, (s) => s.vaults[0]!.access.push({ userId: guest.userId, permission: 'view' }))],
  [true, 'a policy tightened', policy('ssh.hostKeyPolicy', 'strict'), policy('ssh.hostKeyPolicy', 'ask')],
  [false, 'a policy relaxed', policy('ssh.hostKeyPolicy', 'ask'), policy('ssh.hostKeyPolicy', 'strict')],
  [false, 'a newer version demanded', policy('apps.minVersion', '2.0.0'), policy('apps.minVersion', '1.0.0')],
  [false, 'an invalid version demanded', policy('apps.minVersion', 'two'), policy('apps.minVersion', '1.0.0')],
  [false, 'a removal with a new name', edits(drop(2), (s) => (s.name = 'Other'))],
])('only for safety: %s, %s', (expected, _, edit, before) => {
  // The optional edit must run before signedBy, which derives the next statement from prev. The
  // copy keeps the edits of one row away from the others.
  const prev = structuredClone(team)
  before?.(prev)
  expect(isSafetyOnly(prev, signedBy(owner, edit, prev))).toBe(expected)
})
