/*
 * Runs the manager against real temporary folders and checks both its answers and what it leaves
 * on disk. A second manager on the same folder plays the next start, because a manager reads the
 * list file once and then works from memory. States that the manager would not produce itself are
 * written into profiles.json before it is constructed.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { ProfileManager } from './profiles.ts'

test('profiles get ids from their names, and the selected one opens at the next start', async () => {
  const folder = temporaryFolder()
  const manager = new ProfileManager(folder)
  expect((await manager.activePaths()).dir).toBe(folder)
  // Asking for the active profile writes nothing; the list file first appears with a change.
  expect(readdirSync(folder)).toEqual([])

  const names = [' Work ', 'Work', 'Über Team', 'Default', '!!!', '../..', 'a'.repeat(50)]
  const created = await Promise.all(names.map((name) => manager.create(name)))
  // The mark split off from Ü becomes a hyphen, hence u-ber-team. The last two short names have no
  // usable character, so both fall back to "profile" and the second gets a number.
  const ids = ['work', 'work-2', 'u-ber-team', 'default-2', 'profile', 'profile-2', 'a'.repeat(40)]
  expect(created.map(({ id }) => id)).toEqual(ids)
  expect(created.slice(0, 4).map(({ name }) => name)).toEqual(['Work', 'Work (2)', 'Über Team', 'Default (2)'])
  await manager.setActive('work')
  await expect(manager.setActive('nobody')).rejects.toMatchObject({ code: 'NOT_FOUND' })

  const next = new ProfileManager(folder)
  expect((await next.activePaths()).db).toBe(join(folder, 'profiles', 'work', 'velmarch.db'))
  expect((await next.list()).profiles.slice(0, 2)).toMatchObject([
    { id: 'default', name: 'Default', active: false },
    { id: 'work', name: 'Work', active: true },
  ])
})

test('invalid names are refused, and so is a 33rd profile', async () => {
  const folder = temporaryFolder()
  // The default profile is missing here and gets added on loading, which makes 31; "last" is the
  // 32nd.
  const profiles = Array.from({ length: 30 }, (_, index) => ({ id: `p${index}`, name: 'p', createdAt: 0 }))
  writeFileSync(join(folder, 'profiles.json'), JSON.stringify({ active: 'gone', profiles }))
  const manager = new ProfileManager(folder)
  expect(await manager.active()).toBe('default')
  for (const name of [' ', 'a'.repeat(65)]) await expect(manager.create(name)).rejects.toThrow('1 to 64')
  await manager.create('last')
  await expect(manager.create('more')).rejects.toMatchObject({ code: 'LIMIT' })
})

test('a damaged list is kept next to the new one, and a new profile never gets the folder of an old one', async () => {
  const folder = temporaryFolder()
  await new ProfileManager(folder).create('Work')
  writeFileSync(join(folder, 'profiles.json'), 'damaged')
  // The damaged list counts as empty, so only the folder left by the first Work keeps its id from
  // being used again.
  expect(await new ProfileManager(folder, () => 0).create('Work')).toMatchObject({ id: 'work-2' })
  expect(readFileSync(join(folder, 'profiles.json.unreadable-1970-01-01T00-00-00Z'), 'utf8')).toBe('damaged')
})
