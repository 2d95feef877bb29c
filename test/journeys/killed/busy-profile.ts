// Imports, moves, restores and deletes groups of hosts in a profile until it is killed. Prints each step when it
// begins.
import { newId } from '#core-model/ids'
import { everythingIn } from '#core-model/records/restore-plan'
import { copyEntities, moveEntities } from '#services/copy/copy'
import { draftHost, draftInput, jsonImporter } from '../../profile/drafts.ts'
import { CHEAP_KDF, openApp } from '../../profile/profile.ts'

const [path, size] = process.argv.slice(2)
const { entities, exporter, importer, settings, store, vaults } = await openApp(path, {
  importer: jsonImporter,
  backupKdf: CHEAP_KDF,
})
// Passwords are then stored in separate rows, which must be committed together with those of the hosts.
await settings.set({ 'sync.syncCredentials': false })
const personal = await vaults.personal()
const team = { ...personal, id: newId(), kind: 'team', teamId: newId() } as const
await store.upsertVault(team)
const deleteAll = async () => {
  const ids = (await entities.listAll('group')).map(({ id }) => id)
  await entities.delete(ids, { cascade: true })
}

for (;;) {
  await deleteAll()
  console.log('import')
  const groups = [{ draftId: 'group', parentDraftId: null, name: 'batch', config: {} }]
  const fields = { parentDraftId: 'group', config: { password: 'hunter2' } }
  const hosts = Array.from({ length: Number(size) }, (_, index) => draftHost(`host${index}`, fields))
  const { previewId } = await importer.preview('json', draftInput({ groups, hosts }))
  await importer.commit(previewId, { perConflict: {}, targetVaultId: personal.id })

  console.log('copy')
  const [group] = await entities.listAll('group')
  const ids = await copyEntities(entities, { ids: [group!.id], targetVaultId: team.id })
  console.log('move')
  await moveEntities(entities, { ids, targetVaultId: personal.id })

  const backup = await exporter.backup('secret')
  await deleteAll()
  console.log('restore')
  const plan = await exporter.previewBackup(backup, 'secret')
  await exporter.restore(plan.previewId, everythingIn(plan))
}
