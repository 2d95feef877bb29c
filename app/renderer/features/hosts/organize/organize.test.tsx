/*
 * Drives the hosts screen in a browser with clicks, keys and drags, then checks the requests, the
 * last toast and the dialogs. The answers given to openHostsScreen stand in for the main process.
 * `main.asked` returns the inputs sent to a channel, `main.answers` replaces an answer during a
 * test, and `main.emit` announces a change. The records are shared by the tests, which filter or
 * extend the list instead of altering it.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { InverseOp } from '#contract/ipc/views/entities'
import { internalError } from '#core-model/errors'
import type { Host } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { groupIn, hostIn, identityIn, keyIn, tagIn, viewOf } from '../../../../../test/profile/records.ts'
import {
  PERSONAL,
  TEAM,
  VIEWED,
  chooseInMenu,
  entry,
  lastToast,
  openHostsScreen,
} from '../../../../../test/window/hosts.ts'
import { button } from '../../../../../test/window/kit.tsx'

const [web, db] = [tagIn(PERSONAL, 'web'), tagIn(PERSONAL, 'db')]
const own = groupIn(PERSONAL, { name: 'Own' })
const shared = groupIn(TEAM, { name: 'Shared' })
const key = keyIn(PERSONAL, { label: 'id_all' })
/**
 * Host a refers to this identity, and the identity to the key, so sharing a must name both
 * although a itself names only the identity.
 */
const identity = identityIn(PERSONAL, { label: 'Network admin', keyId: key.id })
/**
 * a has both tags and b only "web". For a selection of the two, "web" is therefore on all hosts
 * and "db" on some.
 */
const a = hostIn(PERSONAL, { label: 'a', tagIds: [web.id, db.id], config: { identityId: identity.id } })
const b = hostIn(PERSONAL, { label: 'b', tagIds: [web.id] })
const c = hostIn(TEAM, { label: 'c' })
/**
 * The tag "mail" belongs to the team's vault, so a personal tag may take the same name.
 */
const RECORDS = [web, db, tagIn(TEAM, 'mail'), own, shared, groupIn(VIEWED, { name: 'Closed' }), key, identity, a, b, c]
/**
 * Its content does not matter to the screen. The drag test only checks that it comes back
 * unchanged in entities.undo.
 */
const INVERSE: InverseOp = { kind: 'setParent', changes: [{ id: a.id, from: null, to: null, clear: [] }] }

/**
 * The locator is evaluated at each use, so it means whichever dialog is last at that moment, such
 * as a question on top of another dialog.
 */
const dialog = page.getByRole('dialog').last()
/**
 * Builds an answer that fails with the message "no". Without details, the failure does not count
 * as partial.
 */
const refuse = (details?: unknown) => () => Promise.reject(internalError('INTERNAL', 'no', details))

async function select(first: string, second: string): Promise<void> {
  await entry(first).click()
  // Control adds the second host to the selection instead of replacing it.
  await entry(second).click({ modifiers: ['Control'] })
}

async function pick(label: string, option: string): Promise<void> {
  await dialog.getByRole('combobox', { name: label }).click()
  await page.getByRole('option', { name: option, exact: true }).click()
}

test('a drag moves the whole selection, can be undone, and is refused by a view-only folder', async () => {
  const main = await openHostsScreen(RECORDS, { 'entities.moveToGroup': () => INVERSE, 'entities.undo': () => INVERSE })
  await select('a', 'b')
  // "Closed" is in the view-only vault. This drop must send nothing, which the single moveToGroup
  // request below confirms.
  await userEvent.dragAndDrop(entry('b'), entry('Closed'))
  await userEvent.dragAndDrop(entry('b'), entry('Own'))
  await expect.poll(() => lastToast()?.title).toBe('Moved 2 hosts to Own')
  await button('Undo').click()
  await expect.poll(() => lastToast()?.title).toBe('Undone')
  expect([main.asked('entities.moveToGroup'), main.asked('entities.move'), main.asked('entities.undo')]).toEqual([
    [{ ids: [a.id, b.id], parentGroupId: own.id }],
    [],
    [{ op: INVERSE }],
  ])
})

// Host c is already in the team's vault and moves with entities.moveToGroup, which succeeds in
// each case. Only the request for a varies: it succeeds, fails without a trace, or fails and
// leaves changes behind. In the second case Undo takes back the move of c, in the third only a
// refresh is offered.
test.each([
  [newId, 'Moved 2 hosts to Shared', 'Undo'],
  [refuse(), 'Only some hosts were moved: no', 'Undo'],
  [refuse({ rolledBack: false }), 'Only some hosts were moved: no', 'Refresh'],
])("a drop into a team's vault asks first (%#)", async (move, title, action) => {
  const main = await openHostsScreen(RECORDS, { 'entities.moveToGroup': () => INVERSE, 'entities.move': move })
  await select('a', 'c')
  await userEvent.dragAndDrop(entry('a'), entry('Shared'))
  await expect.element(dialog).toMatchTextContent('Share with everyone in Team?')
  await expect.element(dialog).toMatchTextContent('These keys and identities are shared too: Network admin and id_all')
  // Nothing may leave for the other vault before the question is answered.
  expect(main.asked('entities.move')).toEqual([])
  await button('Share').click()
  await expect.poll(() => [lastToast()?.title, lastToast()?.action?.label]).toEqual([title, action])
  expect(main.asked('entities.move')).toMatchObject([{ ids: [a.id], targetVaultId: TEAM.id, targetGroupId: shared.id }])
})

test('a move warns about hosts that would lose their jump host, also one inherited from a group', async () => {
  const behind = groupIn(PERSONAL, { config: { hostChain: [a.id] } })
  // This host also names a in its chain but is in another vault, so the warning must not count it.
  // The 1 host in the warning is `inside`, which gets its chain from its group.
  const elsewhere = hostIn(TEAM, { config: { hostChain: [a.id] } })
  const inside = hostIn(PERSONAL, { label: 'inside', parentGroupId: behind.id })
  const records = [...RECORDS, behind, inside, elsewhere]
  const main = await openHostsScreen(records, { 'entities.move': newId })
  // A copy leaves a where it is, so no host loses its jump host and no warning appears.
  await chooseInMenu('a', 'Copy to vault…')
  await expect.element(dialog).not.toMatchTextContent('jump host')
  await userEvent.keyboard('{Escape}')
  await chooseInMenu('a', 'Move to vault…')
  await expect.element(dialog).toMatchTextContent('1 host that stays here')
  await button('Move').click()
  await button('Share').click()
  await expect.poll(() => lastToast()?.title).toBe('Moved 1 host to Team')
  expect(main.asked('entities.move')).toHaveLength(1)

  // Now the other direction: the host that moves away loses the jump host it inherits from its
  // group.
  await entry(behind.name).dblClick()
  await chooseInMenu('inside', 'Move to vault…')
  await expect.element(dialog).toMatchTextContent('The jump host a stays behind.')
})

test('copying to a team asks first unless the credentials stay behind, and an error keeps the choices', async () => {
  const main = await openHostsScreen(RECORDS, { 'entities.copy': refuse() })
  await chooseInMenu('a', 'Copy to vault…')
  await pick('Target group', 'Shared')
  await button('Copy').click()
  await button('Share').click()
  await expect.poll(() => lastToast()?.title).toBe('no')
  // The dialog is still open after the failure, and the target group is not picked again. The
  // second request must carry it all the same and differ only in its linkMode.
  main.answers['entities.copy'] = () => []
  // With this choice no question follows, so the next click on Copy sends the request directly.
  await pick('Shared credentials', 'Keep personal credentials')
  await button('Copy').click()
  await expect.element(dialog).not.toBeInTheDocument()
  const request = { ids: [a.id], targetVaultId: TEAM.id, targetGroupId: shared.id }
  expect(main.asked('entities.copy')).toEqual(
    ['copy-links', 'keep-personal'].map((linkMode) => ({ ...request, linkMode })),
  )
})

test('a bulk edit sends only the changed fields', async () => {
  const main = await openHostsScreen(RECORDS, { 'entities.bulkEditHosts': () => INVERSE })
  await select('a', 'b')
  await button('Edit…').click()
  await expect.element(button('Apply')).toBeDisabled()
  // A click on a tag that all hosts have goes straight to removal, while a click on one that only
  // some have adds it to the rest. "web" thus ends up in removeTagIds and "db" in addTagIds.
  await button('web (on all)').click()
  await button('db (on some)').click()
  await pick('Identity', 'None')
  await pick('Key', 'Inherit from the group')
  await pick('SSH port', 'Set a port')
  // 65535 is the highest port number, so one more must block the button and the limit itself must
  // pass.
  await dialog.getByRole('spinbutton').fill('65536')
  await expect.element(button('Apply')).toBeDisabled()
  await dialog.getByRole('spinbutton').fill('65535')
  await button('Apply').click()
  await expect.poll(() => lastToast()?.action?.label).toBe('Undo')
  // The edit has no parentGroupId, because the group was left alone.
  expect(main.asked('entities.bulkEditHosts')).toEqual([
    {
      ids: [a.id, b.id],
      edit: { addTagIds: [db.id], removeTagIds: [web.id], identityId: null, keyId: 'inherit', sshPort: 65_535 },
    },
  ])
})

test('a failed delete keeps the selection, and a successful one can be undone', async () => {
  const main = await openHostsScreen(RECORDS, { 'entities.delete': refuse(), 'entities.undoById': () => {} })
  const undoId = newId()
  await select('a', 'b')
  // The first pass fails and the second succeeds, because the answer is replaced at the end of the
  // loop body. Nothing is selected again in between, so "Deleted 2 hosts" shows that the selection
  // outlived the failure.
  for (const title of ['no', 'Deleted 2 hosts']) {
    await userEvent.keyboard('{Delete}')
    await dialog.getByRole('button', { name: 'Delete' }).click()
    await expect.poll(() => lastToast()?.title).toBe(title)
    // The next pass presses Delete again, which needs the focus back in the list.
    await expect.element(page.getByRole('listbox')).toHaveFocus()
    main.answers['entities.delete'] = () => undoId
  }
  await expect.element(page.getByRole('toolbar')).not.toBeInTheDocument()
  await button('Undo').click()
  await expect.poll(() => lastToast()?.title).toBe('Undone')
  expect(main.asked('entities.undoById')).toEqual([{ undoId }])
})

// The first case deletes b and goes on to c, the second deletes c and goes back to b. In the
// third, Escape gives up the place in the list, so the arrow starts at a.
test.each([
  ['{Home}{ArrowRight}', '{ArrowRight}', 'c'],
  ['{End}', '{ArrowLeft}', 'b'],
  ['{Home}{ArrowRight}', '{Escape}{ArrowRight}', 'a'],
])('after %s and a deletion, %s leads to "%s"', async (to, keys, next) => {
  const main = await openHostsScreen([a, b, c], {
    'entities.delete': ({ ids }) => {
      // The new list must be in place before the event, because the event makes the screen ask for
      // it.
      main.answers['entities.list'] = ({ type }) =>
        [a, b, c].filter((row) => row.type === type && !ids.includes(row.id)).map(viewOf)
      main.emit('entities.changed', { types: ['host'], ids })
    },
  })
  await expect.element(entry('a')).toBeVisible()
  await userEvent.keyboard(`${to}{Delete}`)
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Waits for the shorter list, so that the keys do not act on the old one.
  await expect.poll(() => page.getByRole('option').elements()).toHaveLength(2)
  await userEvent.keyboard(keys)
  await expect.element(entry(next)).toHaveAttribute('aria-selected', 'true')
})

test('a question leaves out the hosts that were moved or deleted meanwhile, and closes without any', async () => {
  // Stays pending until the test resolves it, so that hosts can vanish while the deletion is still
  // running.
  const deletion = Promise.withResolvers<undefined>()
  const main = await openHostsScreen(RECORDS, { 'entities.delete': () => deletion.promise })
  const keep = (...hosts: Host[]) => {
    main.answers['entities.list'] = ({ type }) => hosts.filter((host) => host.type === type).map(viewOf)
    main.emit('entities.changed', { types: ['host'], ids: [a.id, b.id] })
  }
  await select('a', 'b')
  await userEvent.keyboard('{Delete}')
  await expect.element(dialog).toMatchTextContent('Delete 2 hosts?')
  // a is gone, so the question must now speak of b alone.
  keep(b, c)
  await expect.element(dialog).toMatchTextContent('b and its port forwarding rules will be deleted')
  await dialog.getByRole('button', { name: 'Delete' }).click()
  // None of the hosts in question is left, so the dialog closes although the deletion has not been
  // answered yet.
  keep(c)
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await chooseInMenu('c', 'Copy to vault…')
  await expect.element(dialog).toBeVisible()
  // The late answer belongs to the earlier selection. It must neither clear the new one nor close
  // the copy dialog.
  deletion.resolve(undefined)
  // What was chosen meanwhile stays, and so does its dialog.
  await expect.poll(() => lastToast()?.title).toMatch(/^Deleted/)
  expect(document.querySelector('[role=toolbar]')?.textContent).toMatch('1 selected')
  await expect.element(dialog).toBeVisible()
})

test.each([a, c])('an open menu closes when its host is moved or deleted elsewhere: $label', async ({ id, label }) => {
  const main = await openHostsScreen(RECORDS)
  await entry(label).click({ button: 'right' })
  // Without this wait, the last check could pass before the menu has ever opened.
  await expect.element(page.getByRole('menuitem', { name: 'Connect', exact: true })).toBeVisible()
  const left = RECORDS.filter((row) => row.id !== id)
  main.answers['entities.list'] = ({ type }) => left.filter((row) => row.type === type).map(viewOf)
  main.emit('entities.changed', { types: ['host'], ids: [id] })
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
})

test('the name of a tag must be unique in its vault, and a deleted tag is removed from the filter', async () => {
  const main = await openHostsScreen(RECORDS, { 'entities.save': refuse(), 'entities.delete': () => {} })
  await button('Filter by tag').click()
  await page.getByRole('checkbox', { name: /^db/ }).click()
  await button('Manage tags…').click()
  const row = page.getByRole('form', { name: 'db' })
  // Clashes with "web" of the same vault despite the case and the spaces. The single save request
  // expected below shows that this attempt sent nothing.
  await row.getByRole('textbox').fill(' WEB ')
  await userEvent.keyboard('{Enter}')
  await expect.element(row.getByRole('alert')).toBeVisible()
  await row.getByRole('textbox').fill(' mail ')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => main.asked('entities.save')).toMatchObject([{ entity: { id: db.id, name: 'mail' } }])
  // The save was refused, so the field keeps the text as typed, with its spaces.
  await expect.element(row.getByRole('textbox')).toHaveValue(' mail ')
  await row.getByRole('button', { name: 'Delete' }).click()
  await button('Confirm').click()
  // No change event was sent, so the row still exists with its unsaved name, and closing leads to
  // the question about discarding it.
  await dialog.getByRole('button', { name: 'Close' }).last().click()
  // A typed name that was not saved.
  await button('Discard').click()
  // b does not have the tag "db" and would stay hidden if the deleted tag were still in the
  // filter.
  await expect.element(entry('b')).toBeVisible()
})

test('the question before a deletion names the team, and who connects through the host', async () => {
  const gate = hostIn(TEAM, { label: 'gate' })
  const group = groupIn(TEAM, { config: { hostChain: [gate.id] } })
  // The host "db" has no chain of its own and reaches `gate` only through its group, yet the
  // question must name it.
  await openHostsScreen([gate, group, hostIn(TEAM, { label: 'db', parentGroupId: group.id }), hostIn(PERSONAL)])
  await chooseInMenu('gate', 'Delete')
  const question = page.getByRole('dialog')
  await expect.element(question.getByText(/^db connects through/)).toBeVisible()
  await expect.element(question.getByText(/everyone in Team/)).toBeVisible()
})
