/*
 * Checks on a member's own device that team policies hold. The team's owner works through the
 * server's API, while the member Ben uses a whole app container, so a policy has to travel through
 * a signed team statement and a sync before it counts. A table pairs each policy with a forbidden
 * attempt and its expected outcome, and one test runs them in order against the same member. Two
 * further tests cover what is already running when a policy arrives, and a host that moves into
 * the team's vault.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { Host } from '#core-model/hosts/hosts'
import type { SshKey } from '#core-model/keys/credentials'
import { DAY_MS, HOUR_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import type { PolicyKey, PolicyValue } from '#core-model/policy/policy-catalogue'
import type { Settings } from '#core-model/settings/settings'
import { hostRecords } from '../../../test/core/sessions.ts'
import { computer, credentials, personOn } from '../../../test/main/accounts.ts'
import { LOCAL_SHELL, type TestContainer } from '../../../test/main/container.ts'
import { ruleFor } from '../../../test/profile/records.ts'
import { type Person, signUp, startAccountServer, type TestServer } from '../../../test/servers/account-server.ts'
import { selfSigned } from '../../../test/servers/certificate.ts'
import { amend, createSignedTeam, join, share, stepUp } from '../../../test/servers/signed-team.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

const PIN = '123456'
const DAY_SEC = 86_400
const LOCKED = 'POLICY_LOCKED'

/**
 * `main` is the device of the member Ben, while `owner` is Ada, who runs the team without an app
 * of her own.
 */
interface Member {
  main: TestContainer
  server: TestServer
  owner: Person
  teamId: string
  /** Both are in the team's vault. */
  host: Host
  key: SshKey
}
/**
 * May resolve or reject. The test over the table records the result in the first case and the
 * error's code in the second.
 */
type Attempt = (member: Member) => Promise<unknown>

const set =
  (patch: Partial<Settings>): Attempt =>
  ({ main }) =>
    main.invoke('settings.set', { patch })

/**
 * Connects and does nothing more. In the table this runs before any attempt that opens a terminal,
 * so the host's key has not been accepted yet and the strict policy has something to reject.
 */
const connect: Attempt = async ({ main, host }) =>
  (await main.container.sessions()).withHostConnection(host.id, async () => {})

const openTerminal = async ({ main, host }: Member) => {
  const { sessionId } = await main.invoke('session.open', {
    ...LOCAL_SHELL,
    target: { hostId: host.id },
    protocol: 'ssh',
  })
  // Waits for the connection, so that a refusal afterwards comes from the policy and not from a
  // session that is not ready.
  await (await main.container.sessions()).whenConnected(sessionId)
  return sessionId
}

/**
 * With a limit of 1 hour, `shareFor(2)` asks for an end 2 hours from now and is refused for its
 * length. With sharing off, even 1 hour is too much.
 */
const shareFor =
  (hours: number): Attempt =>
  async (member) => {
    const sessionId = await openTerminal(member)
    return member.main.invoke('share.start', { sessionId, expiresAt: Date.now() + hours * HOUR_MS })
  }

const askAi: Attempt = ({ main }) => main.invoke('ai.preview', { prompt: 'why' })

/**
 * A sync reports its failures instead of rejecting, so the outcomes in the table are lists of
 * codes.
 */
const syncNow: Attempt = async ({ main }) => (await main.invoke('sync.now')).errors

/** What a member tries on their own device while the team has locked a policy to this value, and the outcome. */
const ATTEMPTS: Record<PolicyKey, [PolicyValue, Attempt, outcome: unknown]> = {
  'lock.required': [true, ({ main }) => main.invoke('lock.setPin', { pin: null, currentPin: PIN }), LOCKED],
  'lock.maxMinutes': [5, set({ 'security.autoLockMinutes': 60 }), LOCKED],
  'hosts.keysOnly': [
    true,
    ({ main, host }) => main.invoke('entities.save', { entity: { ...host, config: { password: 'typed' } } }),
    LOCKED,
  ],
  'ssh.hostKeyPolicy': ['strict', connect, 'HOSTKEY_REJECTED'],
  'ssh.agentForwarding': ['off', set({ 'ssh.agentForwarding': 'all-keys' }), LOCKED],
  'ssh.legacyAlgorithms': [false, set({ 'ssh.legacyAlgorithms': true }), LOCKED],
  'export.plaintext': [
    'blocked',
    ({ main, host: { vaultId } }) => main.invoke('snippets.exportJson', { vaultId, path: '/nowhere' }),
    LOCKED,
  ],
  'clipboard.maxClearSec': [30, set({ 'security.clipboardClearSec': 0 }), LOCKED],
  'ai.mode': ['off', askAi, 'AI_DISABLED'],
  'ai.approvedProviders': [['https://other.example'], askAi, 'AI_NOT_CONFIGURED'],
  'share.mode': ['off', shareFor(1), LOCKED],
  'share.maxHours': [1, shareFor(2), LOCKED],
  'recording.required': [
    true,
    async (member) => {
      // Stopping is not an error here: the call resolves and says that the recording goes on.
      const sessionId = await openTerminal(member)
      return member.main.invoke('session.recording.stop', { sessionId })
    },
    { stopped: false },
  ],
  'localShell.allowed': [false, ({ main }) => main.invoke('session.open', LOCAL_SHELL), LOCKED],
  'forwards.loopbackOnly': [
    true,
    async ({ main, host }) => {
      const rule = await main.container.app.entities.save({ ...ruleFor(host), bindAddress: '0.0.0.0' })
      return main.invoke('fwd.start', { ruleId: rule.id })
    },
    LOCKED,
  ],
  'hosts.membersMayAdd': [
    false,
    ({ main, host }) => main.container.app.entities.save({ ...host, id: newId() }),
    'TEAM_POLICY_HOSTS',
  ],
  'folderSync.teamData': [
    false,
    async ({ main }) => {
      const path = temporaryFolder()
      // The folder is queued beforehand, because the next call asks for one.
      main.desktop.picks.push(path)
      await main.invoke('folderSync.choose')
      return main.invoke('folderSync.enable', { path, passphrase: 'correct horse battery' })
    },
    // Folder sync is off while the account has teams.
    'FOLDER_SYNC_SIGNED_IN',
  ],
  'grants.maxDays': [
    1,
    async ({ main, key }) => {
      // The key itself permits 7 days and the request asks for 2, so only the policy's limit of 1
      // day can refuse it.
      const ca = { maxValiditySec: 7 * DAY_SEC, lastSerial: '0' }
      const { id } = await main.container.app.entities.save({ ...key, id: newId(), ca })
      const request = { caKeyId: id, subjectKeyId: key.id, certType: 'user' as const, principals: ['ben'] }
      return main.invoke('ca.sign', { ...request, validitySec: 2 * DAY_SEC })
    },
    'VALIDATION',
  ],
  'auth.require2fa': [true, syncNow, ['TEAM_2FA_REQUIRED']],
  'auth.requirePasskey': ['everyone', syncNow, ['TEAM_PASSKEY_REQUIRED']],
  'auth.requireSso': [
    true,
    async ({ main, server, owner, teamId }) => {
      const provider = { idpEntityId: 'https://idp.example', idpSsoUrl: 'https://idp.example/sso' }
      // The provider itself does not demand SSO, so the refusal at the login has to come from the
      // policy.
      const body = { ...provider, organization: 'ops', idpCerts: [selfSigned().certificate], requireSso: false }
      await owner.api['teams.saml.put']({ params: { id: teamId }, body })
      return main.invoke('account.login', credentials(server.url, 'ben'))
    },
    'SSO_REQUIRED',
  ],
  'apps.minVersion': ['2.0.0', syncNow, ['APP_TOO_OLD']],
  'retention.recordingsMaxDays': [30, set({ 'recording.retentionDays': 365 }), LOCKED],
  'items.copyOut': [
    'sameTeamOnly',
    async ({ main, host }) => {
      // The personal vault is outside the team, which makes this a copy out of it.
      const { id: targetVaultId } = await main.container.app.vaults.personal()
      return main.invoke('entities.copy', { ids: [host.id], targetVaultId })
    },
    LOCKED,
  ],
  'retention.sessionLogsMaxDays': [
    1,
    async ({ server, owner, host }) => {
      const params = { id: host.vaultId, logId: newId(), idx: 0 }
      await owner.api['logs.chunks.put']({ params, body: { keyVersion: 1, data: 'bG9n' } })
      // Two days exceed the limit of one, so the sweep has to delete the chunk that was just
      // stored. The server's clock is not set back, which is why the attempts that move it stand
      // at the end of the table.
      server.advance(2 * DAY_MS)
      server.sweepOld()
      return owner.api['logs.chunks.get']({ params })
    },
    'NOT_FOUND',
  ],
  'audit.retentionDays': [
    30,
    async ({ server, owner, teamId }) => {
      // Moves past the 30 days, so that even the event of the latest policy change is too old and
      // the list must be empty.
      server.advance(31 * DAY_MS)
      server.sweepOld()
      return (await owner.api['teams.audit.get']({ params: { id: teamId } })).events
    },
    [],
  ],
}

/** A member with a host and its key in the team's vault. */
async function startMember(): Promise<Member> {
  const [server, sshd] = await Promise.all([startAccountServer(), startSshServer()])
  onTestFinished(() => sshd.stop())
  const owner = await signUp(server, 'ada')
  const { teamId, vault } = await createSignedTeam(owner)
  const main = await computer('laptop').start()
  await main.invoke('account.signup', { ...credentials(server.url, 'ben'), name: 'Ben' })
  const { app } = main.container
  // Gives the attempt on `lock.required` a PIN that it can try to remove.
  await app.lock.setPin(PIN)
  const ben = await personOn(main, server.url)
  // The order matters: Ben has to be in the team before its vault is shared with him, and his
  // device has to sync before he can accept the team.
  await join(owner, teamId, ben)
  await share(owner, teamId, vault, { person: ben, permission: 'edit' })
  await main.invoke('sync.now')
  await main.invoke('teams.acceptTeam', { teamId })
  const { key, host } = hostRecords(sshd, vault)
  // The vault reaches the device some time after the team is accepted, and nothing can be saved in
  // it before.
  await expect.poll(async () => (await app.vaults.list()).map(({ id }) => id)).toContain(vault.id)
  // Saved before the host, which refers to it.
  await app.entities.save(key)
  await app.entities.save(host)
  // Members who opt in see their own settings locked, too.
  await app.settings.set({
    'policy.personalOptIn': [teamId],
    aiEnabled: true,
    'ai.provider': { kind: 'openai', baseUrl: 'https://ai.example', model: 'm' },
  })
  // Stands in for a person who accepts each new host key; otherwise the first connection would
  // wait for an answer. Other kinds of prompts are left alone.
  const trusting = setInterval(() => {
    for (const { promptId, kind } of main.container.prompts.openPrompts())
      if (kind === 'hostkey-new') void main.send('prompt.respond', { promptId, kind, response: { accept: true } })
  }, 10)
  onTestFinished(() => clearInterval(trusting))
  return { main, server, owner, teamId, host, key }
}

/** Replaces the team's policies, and waits until the member's device has them. */
async function decree({ main, owner, teamId }: Member, values: Partial<Record<PolicyKey, PolicyValue>>): Promise<void> {
  await stepUp(owner)
  await amend(owner, teamId, (statement) => {
    // Follows the presence of the policy, not its value, and is switched off again by the next
    // decree without it.
    statement.recordSessions = 'recording.required' in values
    // Replaces the whole list, so the policy of the previous attempt is lifted and cannot cause
    // the next refusal.
    statement.policy.items = Object.entries(values).map(([key, value]) => ({ key, value, mode: 'locked' }))
  })
  await main.invoke('sync.now')
  const { policy } = main.container.app
  const [first] = Object.keys(values)
  // Waiting for the first key is enough, since all items arrive in the same statement.
  await expect.poll(() => policy.current().teams[0]?.items.map((item) => item.key)).toContain(first)
}

test('every policy is enforced on the device of a member', async () => {
  const member = await startMember()
  const outcomes: Record<string, unknown> = {}
  for (const [policy, [value, attempt]] of Object.entries(ATTEMPTS)) {
    // A list of approved providers needs the mode 'approved' beside it. The member's provider is
    // not on the list, so it counts as not configured.
    await decree(member, { [policy]: value, ...(policy === 'ai.approvedProviders' && { 'ai.mode': 'approved' }) })
    outcomes[policy] = await attempt(member).catch(({ code }) => code)
  }
  // Compares all outcomes at once, so that a failure shows every policy that is not enforced and
  // not just the first.
  expect(outcomes).toEqual(
    Object.fromEntries(Object.entries(ATTEMPTS).map(([policy, [, , outcome]]) => [policy, outcome])),
  )
})

test('a policy ends what it forbids when it arrives; local terminals go on, and the person is told', async () => {
  const member = await startMember()
  const { main, host } = member
  const { app, notifications } = main.container
  // The forward, the share and the local terminal all start while nothing forbids them, because
  // the test is about what the later decree does to them.
  const rule = await app.entities.save({ ...ruleFor(host), bindAddress: '0.0.0.0' })
  const sessions = await main.container.sessions()
  await sessions.forwards.approve(rule.id, (await sessions.forwards.approval(rule.id))!.key)
  await main.invoke('fwd.start', { ruleId: rule.id })
  await shareFor(1)(member)
  const { sessionId } = await main.invoke('session.open', LOCAL_SHELL)
  await sessions.whenConnected(sessionId)

  await decree(member, { 'forwards.loopbackOnly': true, 'share.mode': 'off', 'localShell.allowed': false })
  await expect.poll(() => sessions.forwards.get(rule.id)).toMatchObject({ state: 'error', error: { kind: LOCKED } })
  await expect.poll(() => main.container.shares.list()).toEqual([])
  // The ban on local shells stops new ones, but this open one must stay ready.
  expect(sessions.find(sessionId)?.info()).toMatchObject({ state: 'ready' })
  const told = () => notifications.hub.store.list().map(({ body }) => body)
  await expect.poll(told).toContainEqual(expect.stringContaining('keep running until you close them'))
})

test('a shared terminal is no longer shared once its host moves to a team that forbids it', async () => {
  const member = await startMember()
  const { main, host, key } = member
  const { app, shares } = main.container
  // Without the opt-in, the team's policies leave the member's personal vault alone, so a host
  // there may be shared even under the decree below.
  await app.settings.set({ 'policy.personalOptIn': [] })
  const { id: vaultId } = await app.vaults.personal()
  // The host's copy gets its own key in the personal vault, so that nothing it uses belongs to the
  // team.
  const ownKey = await app.entities.save({ ...key, id: newId(), vaultId })
  const own = { ...host, id: newId(), vaultId, config: { ...host.config, keyId: ownKey.id } }
  await app.entities.save(own)
  await decree(member, { 'share.mode': 'off' })
  await shareFor(1)({ ...member, host: own })
  expect(shares.list()).toHaveLength(1)
  // Nothing but the vault changes here. That alone brings the host under the team's policy and has
  // to end the running share.
  await main.invoke('entities.move', { ids: [own.id], targetVaultId: host.vaultId })
  await expect.poll(() => shares.list()).toEqual([])
})
