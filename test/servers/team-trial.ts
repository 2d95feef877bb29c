/*
 * Plays random team work on several app instances against one server, and compares what they show
 * with the trial's own record of what should be true. That record is `newest`, the last list a
 * changing device has stored, together with `owner`, `isMember` and `isLost`. An action usually
 * gets a device from `signer`, which catches up first, and runs its work through `change`, which
 * then updates `newest`. Each full catch-up ends in `look`, which checks for lost hosts. After the
 * random steps, all devices are opened again, broken memberships are renewed, and members and
 * hosts are compared exactly.
 */
import { strict as assert } from 'node:assert'
import { join } from 'node:path'
import { fromB64U } from '#core-model/bytes'
import { canonicalJson } from '#core-model/canonical-json'
import { decodeAnyTeamStatement, type TeamStatement } from '#crypto/statements/codec'
import type { VelmarchApp } from '#services/app'
import { createAccountSync } from '#sync/account/port'
import { TeamRecord } from '#sync/team-trust/records'
import { CHEAP, credentials, PASSWORD } from '../main/accounts.ts'
import { openApp } from '../profile/profile.ts'
import { hostIn } from '../profile/records.ts'

interface Trial {
  server: {
    url: string
    /** Returns a function that restores the server's data of this moment. */
    backUp: () => () => Promise<void>
    /** Starts it with an empty folder. */
    empty: () => Promise<void>
  }
  folder: string
  people: number
  steps: number
  /** A random integer below its argument, reproducible for the same seed. */
  random: (below: number) => number
  /** Called with everything that happens. */
  tell: (text: string) => void
}

interface Device {
  person: Person
  name: string
  /**
   * Undefined while the computer is off. Its database file stays, so opening the same name
   * continues where it stopped.
   */
  app: VelmarchApp | undefined
  /** Somebody else has it now, who does not know the password. */
  isLost: boolean
  /** The hosts of the team that were seen here. */
  seen: Set<string>
}

interface Person {
  name: string
  userId: string
  devices: Device[]
  /**
   * What the trial expects, not what some device or the server reports.
   */
  isMember: boolean
  /** The step in which they were last invited. */
  joinedAt: number
}

/**
 * A company at work: owners and admins invite, remove and promote people and share vaults, the team changes owners, and
 * laptops are lost. Meanwhile, the server is set back or emptied, and computers are off for days. At the end, everybody
 * who should be in is in, and nobody else is. Until then, no member loses hosts, or is told that they were removed.
 *
 * Only those change the team who have seen its newest list: two versions of it need a person, as the guide says.
 */
export async function tryToBreakTeam({ server, folder, people: count, steps, random, tell }: Trial) {
  const people: Person[] = []
  let teamId = ''
  let newest: TeamStatement | undefined
  let owner: Person
  let step = 0
  // A backup takes a step number of its own, so it can be ordered against `joinedAt`: who joined
  // in step 5 is in a backup made at 6, while who joins after that backup has at least 6.
  const backUp = () => ({ at: ++step, restore: server.backUp() })
  let backups: ReturnType<typeof backUp>[] = []

  // For an empty list this asks for random(1), which is 0, and so returns undefined; `random`
  // never gets 0 as its argument.
  const pick = <Item>(items: readonly Item[]): Item | undefined => items[random(items.length || 1)]
  const open = (path: string) =>
    openApp(join(folder, `${path}.db`), {
      deviceName: path,
      sync: createAccountSync({ deviceName: path, platform: 'linux', appVersion: '1.0.0', kdfCost: CHEAP }),
    })

  async function newDevice(person: Person): Promise<Device> {
    const name = `${person.name}-${person.devices.length}`
    const device = { person, name, app: await open(name), isLost: false, seen: new Set<string>() }
    person.devices.push(device)
    return device
  }

  async function hire(inviteToken?: string): Promise<Person> {
    // The person is listed before the signup, so even a failed one uses up the name, and the next
    // person gets another.
    const person: Person = { name: `p${people.length}`, userId: '', devices: [], isMember: false, joinedAt: step }
    people.push(person)
    const { app } = await newDevice(person)
    const { name } = person
    const { user } = await app!.account.signup({ ...credentials(server.url, name), name, inviteToken })
    person.userId = user!.id
    return person
  }

  /** What this device believes that the team has signed. */
  async function headOf({ app, person }: Device): Promise<TeamStatement | undefined> {
    // The record is kept per user and team. If it is absent or does not parse, `data` is undefined
    // and the device counts as having no list.
    const { data } = TeamRecord.safeParse(await app!.store.meta.get(`team-trust:${person.userId}:${teamId}`))
    return data?.statement ? decodeAnyTeamStatement(fromB64U(data.statement.body)) : undefined
  }

  /** The person reads what the window says, and does it. */
  async function catchUp(device: Device): Promise<string[]> {
    const { person, isLost } = device
    const { account } = device.app!
    // A rejected sync does not end the trial. What it left behind is read from the status next.
    const report = await account.syncNow().catch(() => undefined)
    const { mode, locked } = await account.status()
    if (mode !== 'account') return ['signed out']
    if (locked) {
      // A lost device stops here, before `look`. On other devices the unlock is followed by a
      // fresh start, since the first sync ran while locked.
      if (isLost) return ['locked']
      await account.unlock(PASSWORD)
      return catchUp(device)
    }
    let isAnswered = false
    let canFollow = true
    for (const { gone, lost, state, pendingVaults, problem } of await account.teamTrust()) {
      // Here `lost` comes from the app's report and is not the device's `isLost`. A removal may be
      // shown only with that mark, or to somebody who is not a member.
      if (gone) assert(lost || !person.isMember, `${device.name} reads of a removal`)
      else if (state === 'pending') {
        await account.acceptTeam(teamId)
        isAnswered = true
      }
      for (const { vaultId } of pendingVaults) {
        await account.acceptTeamVault(vaultId)
        isAnswered = true
      }
      if (problem) {
        tell(`  ${device.name} reads ${problem.code}`)
        // A device that reports a problem with the team may lack hosts, so `look` does not hold
        // that against it.
        canFollow = false
      }
    }
    // Accepting a team or vault can open up more data, so a second sync fetches it before the
    // hosts are compared.
    const last = isAnswered ? await account.syncNow() : report
    await look(device, canFollow)
    return last?.errors ?? []
  }

  // The owner reads every vault without an access row; others need one. `newest` is looked up at
  // the time of the call.
  const isReadBy = ({ userId }: Person, vaultId: string, at = newest) =>
    at?.ownerId === userId ||
    at?.vaults.find((vault) => vault.vaultId === vaultId)?.access.some((row) => row.userId === userId)

  /** No colleague loses a host that they had, if their device can follow the team's list. */
  async function look(device: Device, canFollow: boolean): Promise<void> {
    // The vault id comes first, so that `split(' ')[0]` finds it again even if the label has
    // spaces: "v1 my host" gives "v1".
    const hosts = (await device.app!.entities.listAll('host')).map(({ label, vaultId }) => `${vaultId} ${label}`)
    for (const host of device.seen.difference(new Set(hosts)))
      assert(
        !canFollow || device.isLost || !device.person.isMember || !isReadBy(device.person, host.split(' ')[0]!),
        `${device.name} has lost ${host}`,
      )
    // Replaced even when a loss was excused, so a host that is missing now is expected again only
    // after it has been seen again.
    device.seen = new Set(hosts)
  }

  const contentOf = ({ ownerId, members, vaults }: TeamStatement): string => canonicalJson([ownerId, members, vaults])

  const isAtNewest = async (device: Device): Promise<boolean> => {
    const head = await headOf(device)
    if (!head || !newest) return false
    // The content leaves out epoch and signer, so a list that was signed again unchanged still
    // counts. With `newest` at epoch 7, the same content at 8 passes, and at 6 it does not.
    return head.epoch >= newest.epoch && contentOf(head) === contentOf(newest)
  }

  const inUse = (some: readonly Person[]) =>
    some.flatMap(({ devices }) => devices.filter(({ app, isLost }) => app && !isLost))

  /** A signer's device that has the newest list, as the server has it. */
  async function signer(isOwner = random(3) > 0): Promise<Device | undefined> {
    // By default two draws of three allow only the owner, and the third allows admins as well.
    // Roles come from `newest`, so a person whose change was never signed is not chosen.
    const able = inUse(people).filter(({ person }) => {
      const role = newest!.members.find(({ userId }) => userId === person.userId)?.role
      return role === 'owner' || (role === 'admin' && !isOwner)
    })
    const device = pick(able)
    if (!device) return undefined
    const errors = await catchUp(device)
    // Checked after the catch-up, because a device that was behind may have the newest list by
    // now. One that is still behind must not sign, or there would be two versions of the list.
    if (errors.length > 0 || !(await isAtNewest(device))) return undefined
    await device.app!.account.stepUp({ password: PASSWORD })
    return device
  }

  /** Whatever was signed counts, even if the rest has failed. */
  async function change(what: string, device: Device, task: () => Promise<unknown>): Promise<boolean> {
    let isDone = true
    try {
      await task()
      tell(`${device.name} ${what}`)
    } catch (error) {
      isDone = false
      tell(`${device.name} could not: ${what}: ${String(Object(error).code)} ${String(Object(error).message)}`)
    }
    // Read after failures as well: if a removal is stored and the key rotation after it throws,
    // the result is false but `newest` already lacks the person.
    newest = (await headOf(device)) ?? newest
    return isDone
  }

  const colleagues = () => people.filter((person) => person.isMember && person !== owner)
  // Needs both records to agree: an expected member whose signed role is "member". Admins and the
  // owner are left out.
  const plain = () =>
    colleagues().filter(({ userId }) => newest!.members.some((row) => row.userId === userId && row.role === 'member'))
  const vaultsOf = ({ person }: Device) =>
    newest!.vaults.map(({ vaultId }) => vaultId).filter((id) => isReadBy(person, id))

  /** Returns false for somebody who is not back yet after a restore. */
  async function verify({ app }: Device, { userId }: Person): Promise<boolean> {
    const [team] = await app!.account.teamTrust()
    const { fingerprint } = team!.members.find((member) => member.userId === userId) ?? {}
    if (fingerprint) await app!.account.verifyTeamMember(userId, fingerprint)
    return Boolean(fingerprint)
  }

  async function invite(device: Device, former?: Person): Promise<void> {
    const { account } = device.app!
    const [team] = await account.teamTrust()
    // Somebody whom a restored server has lost could be taken for the invited person, who had left.
    if (team!.members.length < newest!.members.length) return
    const name = former?.name ?? `p${people.length}`
    // Assigned inside the task for a new person, so it stays undefined if creating the invitation
    // or signing up fails.
    let person = former
    await change(`invites ${name}`, device, async () => {
      const { token } = await account['teams.invites.create']({ id: teamId }, { email: `${name}@example.com` })
      if (former) {
        // Exists because callers pass only former members who have a device in use.
        const there = inUse([former])[0]!
        await catchUp(there)
        await there.app!.account['invites.accept']({ token })
      } else person = await hire(token)
      // Brings the acceptance to the inviting device, which must list the person before it can
      // verify and confirm them.
      await account.syncNow()
      await verify(device, person!)
      await account.confirmTeamMember(teamId, person!.userId)
      // Set only after the confirmation, so a failure halfway leaves the person outside the team
      // in the trial's record.
      Object.assign(person!, { isMember: true, joinedAt: step })
    })
    if (person?.isMember) await share(device, person)
  }

  async function remove(device: Device, person: Person): Promise<void> {
    const { account } = device.app!
    await change(`removes ${person.name}`, device, async () => {
      await account['teams.members.remove']({ id: teamId, userId: person.userId }, { mode: 'convert' })
      await account.rotateDueVaults(teamId)
    })
    // Taken from the signed list and not from the result of `change`, since the removal may count
    // although the rotation failed.
    person.isMember = newest!.members.some(({ userId }) => userId === person.userId)
  }

  async function share(device: Device, person = pick(plain())): Promise<void> {
    const vaultId = pick(vaultsOf(device))
    if (!vaultId || !person) return
    const permission = random(3) > 0 ? 'edit' : 'view'
    await change(`shares a vault with ${person.name}`, device, () =>
      device.app!.account.shareVault(vaultId, person.userId, permission),
    )
    // The recipient's open devices accept the vault now, so its hosts enter `seen` and a later
    // loss is noticed.
    for (const other of person.devices) if (other.app) await catchUp(other)
  }

  async function handOver(device: Device): Promise<void> {
    const next = pick(inUse(colleagues()))
    // If a restored server has never heard of an owner, nobody but they can prove what came after them.
    const isOnBackups = backups.slice(-2).every(({ at }) => owner.joinedAt < at)
    if (device.person !== owner || !next || !isOnBackups) return
    const leaveAfterTransfer = random(4) === 0
    const { person } = next
    if (!(await verify(device, person))) return
    const isOffered = await change(
      `offers the team to ${person.name}${leaveAfterTransfer ? ' and leaves' : ''}`,
      device,
      () => device.app!.account['teams.transfer']({ id: teamId }, { toUserId: person.userId, leaveAfterTransfer }),
    )
    if (!isOffered) return
    await catchUp(next)
    const isTaken = await change('takes over', next, async () => {
      await next.app!.account['teams.transfer.accept']({ id: teamId })
      await next.app!.account.syncNow()
    })
    // The offer alone changes nothing in the trial's record; the list stored by the new owner's
    // device decides.
    if (!isTaken || newest!.ownerId !== person.userId) return
    // Must come before the assignment below, because `owner` still means the previous one here. If
    // they stay, they become a colleague.
    if (leaveAfterTransfer) {
      owner.isMember = false
      // They hand in their computers.
      for (const left of owner.devices) left.isLost = true
    }
    owner = person
  }

  // Entries are drawn with equal chance. The last kind is repeated eight times, so 8 of 17 draws
  // switch a computer on or off, and devices often miss changes.
  const actions: (() => Promise<unknown>)[] = [
    async () => {
      const device = await signer()
      if (!device) return
      const former = people.filter((person) => !person.isMember && inUse([person]).length > 0)
      await invite(device, random(3) === 0 ? pick(former) : undefined)
    },
    async () => {
      const [device, person] = [await signer(), pick(plain())]
      // Removes nobody while there are fewer than five colleagues besides the owner, so the team
      // keeps enough people for the other actions.
      if (!device || !person || colleagues().length < 5 || device.person === person) return
      await remove(device, person)
    },
    async () => {
      const device = await signer()
      if (device) await share(device)
    },
    async () => {
      const [device, person] = [await signer(), pick(plain())]
      const vaultId = device && pick(vaultsOf(device))
      if (!vaultId || !person || device.person === person) return
      await change(`takes a vault from ${person.name}`, device, () =>
        device.app!.account['vaults.members.revoke']({ id: vaultId, userId: person.userId }),
      )
    },
    async () => {
      const device = await signer()
      const vaultId = device && pick(vaultsOf(device))
      if (vaultId) await change('rotates keys', device, () => device.app!.account.rotateVault(vaultId))
    },
    async () => {
      const [device, person] = [await signer(true), pick(colleagues())]
      if (!device || !person) return
      // Toggles the role: a plain member becomes an admin, and an admin a plain member.
      const role = plain().includes(person) ? 'admin' : 'member'
      if (!(await verify(device, person))) return
      await change(`makes ${person.name} ${role}`, device, () =>
        device.app!.account.setTeamMemberRole(teamId, person.userId, role),
      )
    },
    async () => {
      const device = await signer()
      if (!device || newest!.vaults.length > 4) return
      await change('creates a vault', device, async () => {
        const id = await device.app!.account.createTeamVault(teamId, `Vault ${newest!.vaults.length}`)
        // Without a host in the new vault, `look` would have nothing to miss there.
        await device.app!.entities.save(hostIn({ id }, { label: 'first' }))
        await device.app!.account.syncNow()
      })
    },
    async () => {
      const device = await signer(true)
      if (device) await handOver(device)
    },
    async () => {
      const person = pick(people.filter(({ devices }) => devices.length < 3))
      const lost = person && pick(inUse([person]))
      if (!lost) return
      const next = await newDevice(person)
      try {
        await next.app!.account.login(credentials(server.url, person.name))
        await catchUp(next)
      } catch (error) {
        // The server does not know the account now.
        tell(`${person.name} cannot log in: ${String(Object(error).code)}`)
        person.devices.pop()
        await next.app!.close()
        return
      }
      tell(`${person.name} loses ${lost.name}`)
      // Marked only once the replacement has logged in, since `endLost` needs a working device to
      // revoke the old one from. If the login fails, the old laptop stays in use.
      lost.isLost = true
      await endLost(next)
    },
    ...Array.from({ length: 8 }, () => async () => {
      const device = pick(people.flatMap(({ devices }) => devices))!
      if (device.app) {
        await device.app.close()
        // A closed app must not stay here, because `inUse` takes a set `app` for a running
        // computer.
        device.app = undefined
      } else {
        device.app = await open(device.name)
        tell(`${device.name} is back: ${(await catchUp(device)).join()}`)
      }
    }),
  ]

  /** Removes lost devices from the account. A restored server may have them again. */
  async function endLost({ app, person }: Device): Promise<void> {
    // The server's entries are matched by name, which works because `open` registers each device
    // under its own name.
    const names = new Set(person.devices.flatMap(({ name, isLost }) => (isLost ? name : [])))
    const { account } = app!
    await account.stepUp({ password: PASSWORD })
    for (const { id, name } of await account['devices.list']())
      if (names.has(name)) await account['devices.revoke']({ id })
  }

  owner = await hire()
  owner.isMember = true
  const [first] = owner.devices
  const created = await first!.app!.account.createTeam('Company')
  teamId = created.team.id
  await first!.app!.account.upgradeTeam(teamId, { authz: 2, closeLost: false, policy: [] })
  await first!.app!.entities.save(hostIn({ id: created.vaultId }, { label: 'first' }))
  await catchUp(first!)
  // Has to be set before the first invitation, which compares its member count with the signing
  // device's.
  newest = await headOf(first!)
  while (people.length < count) await invite(first!)

  backups.push(backUp())
  // Backups use up steps too: with `steps` at 10 and only the backup above, the loop runs 9 times.
  while (step++ < steps) {
    const fate = random(25)
    if (fate === 0) {
      tell('BACKUP')
      backups.push(backUp())
    } else if (fate === 1) {
      tell('RESTORE')
      await pick(backups.slice(-2))!.restore()
    } else if (fate === 2 && random(2) === 0) {
      tell('EMPTY')
      await server.empty()
      // Older backups are dropped, so a later restore cannot bring back data from before the
      // server was emptied.
      backups = [backUp()]
    } else await pick(actions)!()
  }

  tell('END')
  const all = people.flatMap(({ devices }) => devices)
  // The order is drawn once and kept for four rounds. What a device late in the order sends can
  // reach an earlier one only in the next round.
  const order = all.map((device) => ({ device, at: random(1000) })).toSorted((a, b) => a.at - b.at)
  for (let round = 0; round < 4; round++)
    for (const { device } of order) {
      device.app ??= await open(device.name)
      const errors = await catchUp(device)
      if (errors.length > 0) tell(`${device.name}: ${errors.join()}`)
    }
  for (const person of people) {
    const device = inUse([person]).at(-1)
    if (device && person.devices.some(({ isLost }) => isLost)) await endLost(device)
  }

  const boss = owner.devices.findLast(({ isLost }) => !isLost)!
  const { account, entities } = boss.app!
  await catchUp(boss)
  await account.stepUp({ password: PASSWORD })
  // After a lost server, some have to be invited again: whose device has missed a change of owners, or was lost, too.
  const again: Person[] = []
  const [team] = await account.teamTrust()
  // `colleagues()` returns a new array, so `remove` can clear `isMember` during the loop without
  // skipping anybody.
  for (const person of colleagues()) {
    const devices = inUse([person])
    const views = await Promise.all(devices.map(({ app }) => app!.account.teamTrust()))
    const isListed = team!.members.some(({ userId }) => userId === person.userId)
    if (isListed && !views.flat().some(({ problem }) => problem)) continue
    again.push(person)
    // Comes before the catch-up below, which would otherwise fail its assertion when the person's
    // device reads of the removal.
    await remove(boss, person)
    for (const device of devices) {
      await catchUp(device)
      await device.app!.account.forgetTeam(teamId)
    }
  }
  for (const person of again) await invite(boss, person)
  const { rotated, errors } = await account.rotateDueVaults(teamId)
  tell(`rotated ${rotated}`)
  assert.deepEqual(errors, [])
  const head = (await headOf(boss))!
  const signed = new Set(head.members.map(({ userId }) => userId))
  const namesOf = (some: readonly Person[]) => some.map(({ name }) => name)
  // Both lists are filtered from `people` and so have the same order, whatever the order in the
  // signed list.
  const [inList, shouldBe] = [people.filter(({ userId }) => signed.has(userId)), people.filter((one) => one.isMember)]
  assert.deepEqual(namesOf(inList), namesOf(shouldBe), 'the list of members is another one')
  // The owner reads all vaults and can write a host into each. The new label shows that readers
  // get current data and not just what they had before.
  for (const { vaultId: id } of head.vaults) await entities.save(hostIn({ id }, { label: 'last' }))
  await account.syncNow()
  for (const device of [...all, ...all]) await catchUp(device)
  for (const device of all) {
    const hosts = (await device.app!.entities.listAll('host')).filter(({ label }) => label === 'last')
    // If the list has v1 and v2 and a member has access to v2 only, each of their devices must
    // show exactly one "last" host, in v2, and a lost device none.
    const may = head.vaults.filter(({ vaultId: id }) => device.person.isMember && isReadBy(device.person, id, head))
    assert.deepEqual(
      hosts.map(({ vaultId: id }) => id).toSorted(),
      device.isLost ? [] : may.map(({ vaultId: id }) => id).toSorted(),
      `what ${device.name} reads`,
    )
  }
  for (const { app } of all) await app!.close()
  return { members: head.members.length, people: people.length, epoch: head.epoch, again: again.length }
}
