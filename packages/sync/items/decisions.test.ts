/*
 * Checks the two pure decision functions against tables, without a store or a server. Each row
 * names a story, the facts in which it departs from a set of defaults, and the exact list of steps
 * expected. The fixtures above the tests are shared by both tables: versions of one host that
 * differ in chosen fields, two tags, and builders for history records. The first test covers a
 * push that was refused, the second a change that was delivered.
 */
import { expect, test } from 'vitest'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import type { StoredRecord } from '#store/types'
import { base, hostIn, tagIn, viewOf } from '../../../test/profile/records.ts'
import { type Conflict, decideConflict, decideDelivery, type Delivery, type Step } from './decisions.ts'

const vault = { id: newId() }
/**
 * The common ancestor of the three versions below. They are spread from it, so they keep its id
 * and count as versions of one record, differing only in the fields that are overridden.
 */
const host = hostIn(vault, { label: 'web', notes: 'old', updatedAt: 1 })
const ours = { ...host, notes: 'ours', updatedAt: 2 }
/**
 * Changes the same field as `ours`, so with `host` as base no merge is possible and the conflict
 * rows expect a copy.
 */
const theirs = { ...host, notes: 'theirs', updatedAt: 3 }
/**
 * Touches only the label, so it can be combined with the notes of `ours`. Without a base the two
 * clash all the same, since nothing tells which side changed which field.
 */
const renamed = { ...host, label: 'renamed', updatedAt: 3 }
/**
 * Tags stand for records that are never copied in a conflict: rows with them lack 'copy ours',
 * where the same facts with a host have it.
 */
const [tag, otherTag] = [tagIn(vault, 'ours'), tagIn(vault, 'theirs')]
/**
 * Each call builds a new record, but `decideHistory` compares only the command text of two such
 * entries. Two calls with 'ls' therefore count as the same command, while 'ls' and 'id' do not.
 */
const run = (command: string): Entity => ({
  ...base(vault),
  type: 'command_history',
  hostId: null,
  command,
  executedAt: 1,
})
/**
 * Only `endedAt` is a parameter, because a different end is how `decideDelivery` recognises that a
 * log was recorded again. Ends of 2 and 3 add 'drop log content' after 'store theirs'.
 */
const recordedUntil = (endedAt: number): StoredRecord => {
  const numbers = { startedAt: 1, endedAt, byteLength: 0, chunkCount: 0, cols: 80, rows: 24 }
  const texts = { hostLabel: 'web', protocol: 'ssh', charset: 'UTF-8', comment: '', deviceName: 'test' } as const
  const flags = { hostId: null, authorUserId: null, truncated: false, bookmarked: false }
  return viewOf({ ...base(vault), type: 'session_log', ...numbers, ...texts, ...flags })
}

test('of two changes of one record, both survive if people wrote them, and neither replaces a newer one', () => {
  // A side that a row leaves out counts as deleted there, so an empty set of facts means deleted
  // on both sides. In the first row the merge keeps the label of `renamed` and the notes of
  // `ours`, and its time is the greater of 10 and 3 + 1, hence 10.
  const cases: [story: string, facts: Partial<Conflict>, steps: Step[]][] = [
    // Both have edited it.
    [
      'different fields',
      { ours, theirs: renamed, base: host },
      ['store theirs', { merged: { ...renamed, notes: 'ours', updatedAt: 10 } }],
    ],
    ['the same field', { ours, theirs, base: host }, ['report conflict', 'copy ours', 'store theirs']],
    ['the same text', { ours, theirs: { ...ours, osId: 'debian' } }, ['report conflict', 'store theirs']],
    [
      'different fields, but nobody knows which',
      { ours, theirs: renamed },
      ['report conflict', 'copy ours', 'store theirs'],
    ],
    ['theirs on top of ours', { ours, theirs, base: host, isSeen: true }, ['store theirs']],
    ['what nobody writes by hand', { ours: tag, theirs: otherTag }, ['report conflict', 'store theirs']],
    ['ours has replaced theirs', { ours, theirs, relation: 'same' }, ['rebase', 'send']],
    ['a server returns an older version', { ours, theirs, relation: 'older' }, ['refuse theirs', 'rebase', 'send']],
    ['a folder does', { ours, theirs, relation: 'older', isNumberedInOrder: false }, ['rebase', 'send']],
    [
      'the server had lost ours',
      { ours, theirs, relation: 'forked' },
      ['report conflict', 'copy ours', 'store theirs'],
    ],
    ['theirs is kept from the server', { ours, isUnreadable: true }, ['rebase', 'send']],

    // Edited here, deleted there.
    ['deleted by somebody who had not seen ours', { ours }, ['report conflict', 'copy ours', 'delete']],
    ['only the system was noted', { ours: { ...host, osId: 'debian' }, base: host }, ['settle', 'plan deletion']],
    ['deleted by somebody who had', { ours, isSeen: true }, ['settle', 'plan deletion']],
    ['a deleted tag', { ours: tag }, ['report conflict', 'settle', 'plan deletion']],
    ['kept by the person', { ours, relation: 'same' }, ['rebase', 'send']],
    ['kept before it was deleted again', { ours, isKept: true }, ['note deletion', 'rebase', 'send']],
    ['edited before an answer', { ours, isHolding: true }, ['note deletion', 'rebase', 'send']],
    ['noted before an answer', { ours, base: ours, isHolding: true }, ['settle', 'plan deletion']],
    ['restored since', { ours, relation: 'older' }, ['rebase', 'send']],

    // Deleted here, edited there.
    ['edited since', { theirs }, ['report conflict', 'store theirs']],
    ['an edited tag', { theirs: otherTag }, ['report conflict', 'store theirs', 'delete theirs']],
    [
      'the server had lost our deletion',
      { theirs, relation: 'same' },
      ['report conflict', 'store theirs', 'delete theirs'],
    ],
    [
      'the server had lost what we deleted',
      { theirs, relation: 'forked' },
      ['report conflict', 'store theirs', 'send'],
    ],
    ['theirs is kept from the server', { isUnreadable: true }, ['repeat deletion']],

    // Deleted on both sides.
    ['theirs had seen all', {}, ['delete']],
    ['only ours had', { relation: 'older' }, ['delete', 'repeat deletion']],
    ['neither had', { relation: 'forked' }, ['delete', 'repeat deletion']],

    // History.
    ['the same command', { ours: run('ls'), theirs: run('ls') }, ['store theirs']],
    ['another command in its place', { ours: run('ls'), theirs: run('id') }, ['copy ours', 'store theirs']],
    ['a cleared history', { ours: run('ls') }, ['delete']],
  ]
  // The ordinary clash: theirs is newer, and its author had not seen ours. `as const` keeps
  // 'newer' a literal type, which `relation` needs.
  const usual = {
    relation: 'newer',
    isSeen: false,
    isUnreadable: false,
    isKept: false,
    isHolding: false,
    isNumberedInOrder: true,
  } as const
  for (const [story, facts, steps] of cases) {
    // The facts are spread last so that a row can override any default. `now` is later than every
    // `updatedAt` in the fixtures, so it decides the time of a merged version.
    const conflict = { ours: undefined, theirs: undefined, base: undefined, now: 10, ...usual, ...facts }
    // Compares whole arrays, so a change in the order of steps fails as well; the story is shown
    // as the message.
    expect(decideConflict(conflict), story).toEqual(steps)
  }
})

test('what the server delivers is stored, unless this device has something newer', () => {
  // `decideDelivery` tells the kinds of delivery apart by which key is present, not by its value,
  // so an undefined deletion still counts as one.
  const [known, edit, deletion] = [viewOf(ours), { entity: theirs }, { deletion: undefined }]
  // The error code chooses the branch: this one clears the quarantine, whereas the decryption
  // failure further down leads to 'refuse theirs'.
  const withheld = { failure: internalError('SYNC_WITHHELD', '') }
  // Settings are exempt from the check for older versions if this device has none. A host
  // delivered under the same facts is refused.
  const settings: Entity = { ...base(vault), type: 'synced_settings', values: {} }
  // `theirs` is the one fact that each row must give, since there is no delivery without it. An
  // empty list of steps means that the record stays as it is, for example while a local edit waits
  // for its own push.
  const cases: [story: string, facts: Partial<Delivery> & Pick<Delivery, 'theirs'>, steps: Step[]][] = [
    ['a new record', { theirs: edit }, ['store theirs']],
    ['a newer version', { ours: known, theirs: edit }, ['store theirs']],
    [
      'a version that was deleted before ours',
      { ours: known, theirs: edit, isGone: true },
      ['store theirs', 'delete theirs'],
    ],
    ['an edit waits here', { ours: known, theirs: edit, isEdited: true }, []],
    ['the server had lost ours', { ours: known, theirs: edit, relation: 'forked' }, ['send']],
    ['the same was written again', { ours: known, theirs: { entity: ours }, relation: 'forked' }, ['store theirs']],
    ['ours must not be sent', { ours: known, theirs: edit, relation: 'forked', mayWrite: false }, ['store theirs']],
    [
      'written at the same moment',
      { ours: known, theirs: edit, relation: 'twin' },
      ['report conflict', 'copy ours', 'store theirs'],
    ],
    [
      'a log that was recorded again',
      { ours: recordedUntil(2), theirs: { entity: recordedUntil(3) } },
      ['store theirs', 'drop log content'],
    ],

    ['a server returns an older version', { ours: known, theirs: edit, relation: 'older' }, ['refuse theirs']],
    ['a folder does', { ours: known, theirs: edit, relation: 'older', isNumberedInOrder: false }, ['send']],
    ['a server returns what was deleted', { theirs: edit, relation: 'older' }, ['refuse theirs']],
    ['it was deleted in a folder', { theirs: edit, relation: 'older', isPersonal: true }, ['repeat deletion']],
    ['settings that others have taken over', { theirs: { entity: settings }, relation: 'older' }, ['store theirs']],

    ['a deletion', { ours: known, theirs: deletion }, ['plan deletion']],
    ['a deletion of what is not here', { theirs: deletion }, ['delete']],
    ['a deletion that had not seen ours', { ours: known, theirs: deletion, relation: 'forked' }, ['send']],
    ['and others have to send it', { ours: known, theirs: deletion, relation: 'forked', mayAdd: false }, []],
    ['and nobody here may', { ours: known, theirs: deletion, relation: 'older', mayWrite: false }, ['plan deletion']],
    [
      'and ours is never sent',
      { ours: { ...known, localOnly: true }, theirs: deletion, relation: 'older' },
      ['plan deletion'],
    ],

    ['unreadable', { ours: known, theirs: { failure: internalError('CRYPTO_DECRYPT_FAILED', '') } }, ['refuse theirs']],
    ['withdrawn by another device', { ours: known, theirs: withheld }, ['clear quarantine', 'rebase', 'send']],
    [
      'and kept from the server here, too',
      { ours: { ...known, localOnly: true }, theirs: withheld },
      ['clear quarantine', 'rebase'],
    ],
    ['and not here', { theirs: withheld }, ['clear quarantine']],
  ]
  // Both permissions are granted by default, so a row has to withdraw one to show its effect. For
  // a forked deletion, losing `mayAdd` turns 'send' into no step, while losing `mayWrite` leads to
  // 'plan deletion'.
  const usual = {
    relation: 'newer',
    isGone: false,
    isEdited: false,
    mayWrite: true,
    mayAdd: true,
    isPersonal: false,
  } as const
  for (const [story, facts, steps] of cases) {
    // Without `ours` in the facts, the device does not have the record. Deliveries are numbered in
    // order unless a row says otherwise, which is why an older version is refused by default and
    // only the folder rows answer it with 'send'.
    const delivery = { ours: undefined, isNumberedInOrder: true, now: 10, ...usual, ...facts }
    expect(decideDelivery(delivery), story).toEqual(steps)
  }
})
