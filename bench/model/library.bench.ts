// Operations on all 20,000 hosts of a profile, and how long they block the terminals.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { everythingIn } from '#core-model/records/restore-plan'
import { moveEntities } from '#services/copy/copy'
import { FileSnapshotStorage } from '../../app/main/profile/snapshot-storage.ts'
import { draftHost, draftInput, jsonImporter } from '../../test/profile/drafts.ts'
import { openProfile } from '../../test/profile/profile.ts'
import { fillProfile, time } from '../shared/profile.ts'

/**
 * Works through one profile in a temporary folder, each step starting from what the one before
 * left behind. The snapshot and the backup are taken before the groups move, so both hold the
 * state from before it and can be restored afterwards. The import comes last, into the personal
 * vault, and the folder goes only after the app is closed.
 */
const folder = mkdtempSync(join(tmpdir(), 'velmarch-library-'))
const { app, entities, personal, team } = await openProfile(join(folder, 'velmarch.db'), {
  importer: jsonImporter,
  snapshots: { storage: new FileSnapshotStorage(join(folder, 'snapshots')), appVersion: '1.0.0' },
})
await fillProfile(app)

const snapshot = await time('a snapshot', () => app.snapshots.create('manual'))
// Nothing may write to the profile between the first snapshot and this one, or a second snapshot
// would be timed instead.
await time('none, since nothing changed', () => app.snapshots.create('daily', { dedupe: true }))
const backup = await time('a backup', () => app.exporter.backup('secret'))
/**
 * Only groups without a parent are named here, so nested ones are not passed on their own.
 */
const ids = (await entities.listAll('group')).filter(({ parentGroupId }) => !parentGroupId).map(({ id }) => id)
await time('all groups moved to another vault', () => moveEntities(entities, { ids, targetVaultId: team.id }))
await time('the snapshot restored', () => app.snapshots.restore(snapshot!.id, { vaultIds: [team.id] }))
const plan = await time('the backup opened', () => app.exporter.previewBackup(backup, 'secret'))
await time('the backup restored', () => app.exporter.restore(plan.previewId, everythingIn(plan)))

const hosts = Array.from({ length: 20_000 }, (_, index) => draftHost(`imported-${index}`))
const { previewId } = await app.importer.preview('json', draftInput({ hosts }))
await time('20,000 imported', () => app.importer.commit(previewId, { perConflict: {}, targetVaultId: personal.id }))

await app.close()
rmSync(folder, { recursive: true })
