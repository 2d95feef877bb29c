// node test/samples/make.ts: keeps what this version stores as a sample, which all later versions must be able to read.
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Secret, TOTP } from 'otpauth'
import { z } from 'zod'
import { ConfigOverrides } from '#core-model/hosts/host-config'
import { Entity, ENTITY_SCHEMAS, type Vault } from '#core-model/records/entities'
import { VERSION } from '#core-model/version'
import { eventually } from '../core/sessions.ts'
import { LOCAL_SHELL, type TestContainer } from '../main/container.ts'
import {
  base,
  certificateFor,
  groupIn,
  hostIn,
  identityIn,
  keyIn,
  packageIn,
  ruleFor,
  snippetIn,
  tagIn,
} from '../profile/records.ts'
import { ACCOUNT, contentOf, PASSPHRASE, PIN, serve, start, storedNames } from './sample.ts'

/**
 * Everything is written below one folder under fixed names, because the tests join the same names
 * to the place where they unpack it.
 */
const folder = mkdtempSync(join(tmpdir(), 'velmarch-sample-'))
const at = (name: string) => join(folder, name)

const server = await serve(at('server'))
const ada = await start(at('ada'), { fetch: server.fetch })
const { app } = ada.container
await ada.invoke('account.signup', { ...ACCOUNT, name: 'Ada' })
const { secret } = await ada.invoke('account.2fa.setup')
const authenticator = new TOTP({ secret: Secret.fromBase32(secret) })
await ada.invoke('account.2fa.enable', { password: ACCOUNT.password, code: authenticator.generate() })
const { id: teamId } = await ada.invoke('teams.create', { name: 'Ops' })
const servers = await ada.invoke('teams.createVault', { teamId, name: 'Servers' })
// A host in a team vault, beside the personal ones, so that the sample also holds a vault that
// belongs to a team.
await app.entities.save(hostIn(servers, { label: 'of the team', config: { password: 'of everybody' } }))
const personal = await app.vaults.personal()
for (const record of recordsIn(personal)) await app.entities.save(record)
// Logging has to be on before the shell is opened, since recordShell waits at its end until a log
// is listed.
await ada.invoke('logs.setVaultLogging', { vaultId: personal.id, enabled: true })
await recordShell(ada)
// The server's part of the sample ends with this sync. What is saved after the server has closed
// exists on the device alone, and a new device that signs in must not find it.
await ada.invoke('sync.now')
await server.close()
// The server keeps the passwords that it has. From now on, this device stores its own apart from their records.
await ada.invoke('settings.set', { patch: { fontSize: 17, 'sync.syncCredentials': false } })
await app.entities.save(hostIn(personal, { label: 'of this device', config: { password: 'of this device' } }))

// The snapshot has to come before the deletion: its preview then has snippets to bring back, which
// contentOf notes as broughtBack.
await ada.invoke('snapshots.create')
await app.entities.delete((await app.entities.list('snippet', personal.id)).map(({ id }) => id))
// The answer to the file dialog is queued before the dialog is asked for, and comes back as the
// path of the backup.
ada.desktop.picks.push(at('backup'))
const { path } = await ada.invoke('dialog.saveFile', {})
await ada.invoke('export.backup', { path: path!, password: PASSPHRASE })
// Stored after the backup, which is expected to hold just two hosts. These records go to the store
// directly, not through entities.save.
for (const record of recordsIn(personal)) await app.store.putItem(atFullLength(record))
// An IPv4 address, an IPv6 address with a zone, a name beyond ASCII, and a name with an underscore
// and a final dot: later versions must still read all these forms.
for (const address of ['10.0.0.1', 'fe80::1%eth0', 'münchen.example', '_a-b.example.'])
  await app.entities.save(hostIn(personal, { label: address, address }))
await ada.invoke('profiles.create', { name: 'Work' })
await ada.invoke('lock.setPin', { pin: PIN })
/**
 * Read after the last change to the records and while the profile is still unlocked, so that it
 * matches what goes into the archive.
 */
const content = await contentOf(ada)
await ada.invoke('lock.lockNow')
// The wrong PIN is meant: it leaves one failed attempt in the stored profile, and the test expects
// to read failedAttempts as 1.
await ada.invoke('lock.unlock', { pin: 'wrong' })
await ada.close()

/**
 * A second profile covers what the first does not: no keyring, a passphrase in place of a short
 * PIN, and a synced folder.
 */
const ben = await start(at('ben'), { hasKeyring: false })
await ben.invoke('lock.setPin', { pin: PASSPHRASE })
const vault = await ben.container.app.vaults.personal()
await ben.container.app.entities.save(hostIn(vault, { label: 'in the folder', config: { password: 'of the folder' } }))
mkdirSync(at('synced'))
ben.desktop.picks.push(at('synced'))
await ben.invoke('folderSync.choose')
await ben.invoke('folderSync.enable', { path: at('synced'), passphrase: PASSPHRASE })
await ben.invoke('sync.now')
await ben.close()

const sample = join(import.meta.dirname, VERSION)
/**
 * madeAt lets the tests set their clock to just after this moment, and the authenticator secret
 * lets them make valid codes.
 */
const facts = { madeAt: Date.now(), authenticator: secret, content, names: storedNames() }
// Fails if this version has a sample: that of a release never changes.
writeFileSync(`${sample}.json`, JSON.stringify(facts), { flag: 'wx' })
// Packed relative to the folder, so that the archive has no temporary path in it and unpacks under
// any other folder.
execFileSync('tar', ['-czf', `${sample}.tar.gz`, '-C', folder, '.'])
execFileSync('npx', ['oxfmt', `${sample}.json`])
rmSync(folder, { recursive: true })

/** One record of each type that people write. */
function recordsIn(vault: Vault): Entity[] {
  // The records that others refer to are made first, since their ids are needed: the identity
  // names the key, the group the identity, the host the group and the tag.
  const tag = tagIn(vault, 'production')
  const key = keyIn(vault, { passphrase: 'of the key' })
  const identity = identityIn(vault, { password: 'of the login', keyId: key.id })
  const group = groupIn(vault, { config: { identityId: identity.id, env: { STAGE: 'live' } } })
  const host = hostIn(vault, { parentGroupId: group.id, tagIds: [tag.id], config: { password: 'of the host' } })
  const tools = packageIn(vault)
  return [
    tag,
    key,
    certificateFor(key),
    identity,
    group,
    host,
    tools,
    snippetIn(vault, { packageId: tools.id, targetHostIds: [host.id] }),
    ruleFor(host),
    {
      ...base(vault),
      type: 'known_host',
      hostPattern: 'web.example.com',
      port: 22,
      keyType: 'ssh-ed25519',
      publicKey: 'AAAA',
      fingerprintSha256: 'SHA256:abc',
      marker: 'none',
    },
    {
      ...base(vault),
      type: 'workspace_template',
      name: 'morning',
      tabs: [
        {
          title: 'web',
          root: { type: 'pane', paneId: 'pane', spec: { kind: 'host', hostId: host.id, protocol: 'ssh' } },
          viewMode: 'split',
          focusedPaneId: 'pane',
        },
      ],
    },
  ]
}

/** The record with texts as long as this version allows. A later one that allows less would cut them. */
function atFullLength(record: Entity): Entity {
  // The long config replaces the record's own as a whole, so its password and references are gone.
  // For a record without a config this is false, and spreading it adds nothing.
  const config = 'config' in record && { config: longTexts(ConfigOverrides) }
  return Entity.parse({ ...record, ...longTexts(ENTITY_SCHEMAS[record.type]), ...config })
}

/**
 * Takes each field's limit from the JSON schema, capped at 4096: a limit of 255 gives 255 times x,
 * one of 10000 gives 4096. A field without a limit gives an empty text and is left out, as is one
 * whose schema refuses the text, such as a fixed format.
 */
function longTexts(schema: z.ZodObject): Record<string, string> {
  const { properties = {} } = z.toJSONSchema(schema, { unrepresentable: 'any' })
  return Object.fromEntries(
    Object.entries(schema.shape).flatMap(([name, field]) => {
      // A nullable field is described by anyOf, whose first choice is taken. Otherwise the
      // property itself is used, and Object turns a missing one into an empty object.
      const { anyOf: [property] = [properties[name]] } = Object(properties[name])
      const text = 'x'.repeat(Math.min(Object(property).maxLength ?? 0, 4096))
      return text && z.safeParse(field, text).success ? [[name, text]] : []
    }),
  )
}

async function recordShell({ invoke, send, until, heard }: TestContainer) {
  const { sessionId } = await invoke('session.open', LOCAL_SHELL)
  await until('session.state', (event) => event.sessionId === sessionId && event.state === 'ready')
  await invoke('session.recording.start', { sessionId, input: false })
  // The quotes keep the echo of the typed line from containing the word recorded. Only the output
  // of the command has it in one piece.
  await send('session.write', { sessionIds: [sessionId], data: 'echo re""corded\r' })
  // The pieces are joined before the search, because the word may be split between two events.
  await eventually(() => Buffer.concat(heard('session.data').map(({ data }) => data)).includes('recorded'))
  await invoke('session.recording.stop', { sessionId })
  await invoke('session.close', { sessionId })
  await eventually(async () => (await invoke('logs.list', {})).length > 0)
}
