/*
 * Runs a random trial in which three application processes save alike records, and then one
 * computer at a time takes an action, perhaps with its line cut or its process killed. `typed`
 * records each password with the step it counts from, and `look` holds what a computer shows
 * against that and against what it showed before. After the last step the lines are mended, the
 * computers sync for several rounds, and their records are compared, first without passwords and
 * then with them. The helpers share `step`, so actions must run one after another.
 */
import { strict as assert } from 'node:assert'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { canonicalJson } from '#core-model/canonical-json'
import { contentOf, writingOf } from '#core-model/records/stamps'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { Identity } from '#core-model/keys/credentials'
import { groupIn, hostIn, identityIn, keyIn } from '../profile/records.ts'
import { FaultySyncTool } from '../system/faulty-sync-tool.ts'
import { credentials, PASSWORD } from './accounts.ts'
import { type ComputerProcess, startComputer } from './computer-process.ts'

type Holder = Host | Group | Identity

interface Trial {
  /** Of the account server. Without one, the computers share a folder. */
  serverUrl?: string
  folder: string
  steps: number
  /** A random integer below its argument, reproducible for the same seed. */
  random: (below: number) => number
  /** Called with each thing that happens, to explain a failure. */
  note: (event: string) => void
}

interface Typed {
  /**
   * Not always the step of typing: `readSetting` moves it forward when a password kept back so far
   * begins to sync.
   */
  step: number
  by: Computer
  /** Typed while passwords stayed on that computer, and not synced since. */
  isPrivate: boolean
  /** Others have seen it. */
  isSent: boolean
}

interface Computer extends ComputerProcess {
  name: string
  syncsPasswords: boolean
  /** By the names of records: the step in which the newest password was typed that was seen here. */
  seen: Map<string, number>
  /** All passwords that were ever seen here. */
  known: Set<string>
}

/**
 * Three computers with the same import join one account or folder, while lines are cut and applications are killed at any
 * step. Each of them may keep its passwords to itself, and change its mind. What somebody has typed may only be replaced
 * by what was typed later, and whoever reads "Synced" has everything in common with the others.
 */
export async function tryToLosePasswords({ serverUrl, folder, steps, random, note }: Trial): Promise<Result> {
  const typed = new Map<string, Typed>()
  const notes = new Set<string>()
  let step = 0
  let kills = 0
  const type = (by: Computer): string => {
    // Entries are never removed from `typed`, so its size gives a new text each time: p0, p1, p2.
    // A password found in a record thus leads back to who typed it and when.
    const password = `p${typed.size}`
    note(`${by.name} types ${password}`)
    typed.set(password, { step, by, isPrivate: !by.syncsPasswords, isSent: false })
    return password
  }

  const names = ['first', 'second', 'third']
  const sharedFolder = (name: string) => join(folder, `shared by ${name}`)
  const keyFileOf = (name: string) => join(sharedFolder(name), 'Velmarch Sync', 'velmarch-key.json')
  const copier = new FaultySyncTool(
    names.map((name) => join(sharedFolder(name), 'Velmarch Sync')),
    random,
  )
  // The key file of the first computer seen to have one after joining. Later joiners get a copy,
  // so that they open the same shared data instead of starting their own.
  let folderKey: Buffer | undefined
  // In about one trial in three, all computers sync passwords throughout. Only then can the end of
  // the trial demand that no two records are equal.
  const isAlwaysOn = random(3) === 0
  const computers: Computer[] = []
  for (const name of names) {
    mkdirSync(join(sharedFolder(name), 'Velmarch Sync'), { recursive: true })
    const syncsPasswords = isAlwaysOn || random(2) === 0
    const process = await startComputer(join(folder, name), name)
    const computer = { ...process, name, syncsPasswords, seen: new Map<string, number>(), known: new Set<string>() }
    computers.push(computer)
    const { app } = computer
    await app.set({ 'sync.syncCredentials': computer.syncsPasswords })
    const vault = await app.vault()
    // Called anew for each record, so about half of them start without a password, and which ones
    // differs between computers.
    const password = () => (random(2) === 0 ? type(computer) : undefined)
    const customer = groupIn(vault, { name: 'customer', config: { password: password() } })
    const gate = hostIn(vault, { label: 'gate', address: '192.168.1.1', config: { password: password() } })
    const behind = { hostChain: [gate.id] }
    const db = hostIn(vault, { label: 'db', address: '10.0.0.1', config: { ...behind, password: password() } })
    const key = keyIn(vault)
    const login = identityIn(vault, { label: 'login', keyId: key.id, password: password() ?? null })
    const web = hostIn(vault, { label: 'web', parentGroupId: customer.id, config: { identityId: login.id } })
    const proxy = {
      type: 'http',
      host: 'proxy.example.com',
      port: 3128,
      username: 'ann',
      password: password(),
    } as const
    const proxied = hostIn(vault, { label: 'proxied', address: '10.0.0.2', config: { proxy } })
    for (const record of [key, login, customer, gate, db, web, proxied]) await app.save(record)
    // The only record that the other computers do not also create for themselves, so it has to
    // reach them by syncing.
    await app.save(hostIn(vault, { label: `own ${name}`, address: name }))
    await look(computer)
  }

  async function records({ app }: Computer): Promise<Holder[]> {
    return [...(await app.hosts()), ...(await app.groups()), ...(await app.identities())]
  }

  /**
   * Nothing that was seen here may give way to what is older. Only where passwords stay, one that others have changed
   * replaces any.
   */
  async function look(computer: Computer): Promise<void> {
    // Records whose names differ only by the conflict mark count as one, and the newest step wins.
    // If `gate` holds a password of step 4 and its conflict copy one of step 7, `gate` is shown as
    // 7.
    const shown = new Map<string, number>()
    const news = new Set<string>()
    for (const record of await records(computer)) {
      const password = passwordOf(record)
      if (!password) continue
      const origin = typed.get(password)!
      assert(!origin.isPrivate || origin.by === computer, `${password} has left ${origin.by.name}`)
      if (origin.by !== computer) origin.isSent = true
      const name = nameOf(record)
      if (!computer.known.has(password)) {
        note(`${computer.name} sees ${password} for ${name} ${record.id}`)
        computer.known.add(password)
        news.add(name)
      }
      shown.set(name, Math.max(origin.step, shown.get(name) ?? -1))
    }
    // If `gate` was seen at 7 and now shows 5, it is lost. It is excused only where passwords are
    // not synced and a password new to this computer has appeared under that name. A name that has
    // vanished counts as -1.
    const lost = [...computer.seen].filter(
      ([name, at]) => (shown.get(name) ?? -1) < at && (computer.syncsPasswords || !news.has(name)),
    )
    assert.deepEqual(lost, [], `${computer.name} has lost passwords`)
    // Replaced as a whole, so after an excused change the older step becomes the new measure.
    computer.seen = shown
  }

  async function joinOthers({ name, app }: Computer): Promise<void> {
    if (serverUrl) {
      // The account may exist although nobody has heard so.
      await app.invoke('account.signup', { ...credentials(serverUrl), name: 'Ada' }).catch(() => {})
      if (!(await app.hasJoined())) await app.invoke('account.login', credentials(serverUrl))
      return
    }
    // The sync tool has brought the key. The data may arrive much later.
    if (folderKey) writeFileSync(keyFileOf(name), folderKey)
    await app.joinFolder(sharedFolder(name))
  }

  async function sync({ app }: Computer): Promise<void> {
    if (!(await app.hasJoined())) return
    await app.invoke('sync.now')
    // The only thing that a person is asked for.
    if (serverUrl && (await app.invoke('account.status')).locked)
      await app.invoke('account.unlock', { password: PASSWORD })
  }

  async function start(computer: Computer): Promise<void> {
    // The object is updated, not replaced: `typed` refers to computers by identity, and `seen` and
    // `known` must outlast the restart to reveal what a kill has lost.
    Object.assign(computer, await startComputer(join(folder, computer.name), computer.name))
    await readSetting(computer)
  }

  async function readSetting(computer: Computer): Promise<void> {
    const before = computer.syncsPasswords
    // Read back from the application, because a kill may have struck before or after a switch was
    // stored.
    computer.syncsPasswords = (await computer.app.settings())['sync.syncCredentials']
    if (before !== computer.syncsPasswords) note(`${computer.name} syncs passwords: ${computer.syncsPasswords}`)
    // Only a change from off to on goes further, since that is when passwords kept back become
    // visible to others.
    if (before || !computer.syncsPasswords) return
    for (const record of await records(computer)) {
      const own = typed.get(passwordOf(record) ?? '')
      // For the others, it is changed now.
      if (own && (own.isPrivate || (own.by === computer && !own.isSent))) Object.assign(own, { isPrivate: false, step })
    }
  }

  async function switchSetting(computer: Computer): Promise<void> {
    await computer.app.set({ 'sync.syncCredentials': !computer.syncsPasswords })
    await readSetting(computer)
  }

  // The keys also serve as the names of the actions in the notes, through `action.name`.
  const actions = {
    async types(computer: Computer) {
      const all = await records(computer)
      // The password is entered in `typed` before it is saved. If the process dies during the
      // save, the password may or may not be stored, and `look` can explain it either way.
      await computer.app.save(withPassword(all[random(all.length)]!, type(computer)))
    },
    async notes({ app }: Computer) {
      const hosts = await app.hosts()
      const host = hosts[random(hosts.length)]!
      const word = `note${step}.`
      await app.save({ ...host, notes: host.notes + word })
      // Added only after the save was confirmed. A word whose save was interrupted is not demanded
      // at the end.
      notes.add(word)
    },
    switches: async (computer: Computer) => (isAlwaysOn ? undefined : switchSetting(computer)),
    // Two times in three this mends the line. Otherwise 0 to 11 more requests get through, and the
    // last of them may stay unanswered.
    cuts: ({ app }: Computer) =>
      app.cutLine({ requests: random(3) > 0 ? Infinity : random(12), isAnswered: random(2) === 0 }),
    async restarts(computer: Computer) {
      // The cut of a line lives in the process, so a restart also mends it.
      await computer.app.quit()
      await start(computer)
    },
    syncs: sync,
  }
  // Syncing takes three of the eight places, so that changes spread often enough to meet each
  // other.
  const choices = [...Object.values(actions), sync, sync]

  for (step = 1; step <= steps; step++) {
    const computer = computers[random(3)]!
    const isJoining = random(3) === 0 && !(await computer.app.hasJoined())
    const action = isJoining ? joinOthers : choices[random(choices.length)]!
    if (isJoining)
      await computer.app.cutLine({ requests: random(2) === 0 ? Infinity : random(14), isAnswered: random(2) === 0 })
    const isKilled = random(isJoining ? 2 : 6) === 0
    note(`${step}. ${computer.name} ${action.name}${isKilled ? ', killed' : ''}`)
    // Half of the kills come within the first 20 steps, to strike early in an action, and the rest
    // are spread over up to 100.
    if (isKilled) await computer.app.killAfter(random(random(2) === 0 ? 20 : 100))
    try {
      await action(computer)
      // What it does by itself, it does soon.
      if (isKilled) await sleep(random(1000))
    } catch (error) {
      // Joining may have given the vault another id just now.
      const isMoved = String(error).includes('no longer on this device')
      // An error is accepted if the process has died, if a joining failed, perhaps on its cut
      // line, or if the vault was moved. Anything else ends the trial.
      if (computer.isAlive() && !isJoining && !isMoved) throw error
    }
    if (isKilled) {
      kills++
      // Also needed when the steps were not used up and the process still runs. If it is already
      // dead, this returns at once.
      await computer.kill()
      await start(computer)
    }
    await look(computer)
    if (!serverUrl && isJoining && existsSync(keyFileOf(computer.name)))
      folderKey ??= readFileSync(keyFileOf(computer.name))
    if (!serverUrl && random(3) === 0) await copier.copySome()
  }

  step++
  for (const computer of computers) {
    await computer.app.cutLine({ requests: Infinity, isAnswered: true })
    if (!(await computer.app.hasJoined())) await joinOthers(computer)
  }
  // Several rounds are needed because what the last computer sends reaches the first only in the
  // next round, and merging may create changes that must travel again.
  const contents = async () => {
    for (let round = 0; round < 6; round++)
      for (const computer of computers) {
        if (!serverUrl) await copier.copyAll()
        await sync(computer)
        await look(computer)
      }
    for (const { app, name } of computers) {
      const { status, pending, error } = await app.invoke('sync.status')
      assert.deepEqual([status, pending, error], ['idle', 0, undefined], name)
    }
    return Promise.all(computers.map(records))
  }
  // Logins are left out, and so are passwords, since computers may still keep them to themselves
  // here. Sorting makes the order of the lists irrelevant.
  const withoutPasswords = (all: Holder[]) =>
    all
      .flatMap((record) => (record.type === 'identity' ? [] : [record]))
      .map((record) => `${record.id} ${nameOf(record)} ${'notes' in record ? record.notes : ''}`)
      .toSorted()
  const [first, ...others] = await contents()
  for (const other of others) assert.deepEqual(withoutPasswords(other), withoutPasswords(first!))
  for (const word of notes) assert(withoutPasswords(first!).join().includes(word), `${word} is lost`)
  if (isAlwaysOn) {
    // With the id blanked, two records of the same content give the same text, and the set becomes
    // smaller than the list.
    const texts = first!.map((record) => canonicalJson(writingOf({ ...record, id: '' })))
    assert.equal(new Set(texts).size, texts.length, 'equal records are there twice')
  }

  step++
  // Once every computer syncs its passwords, nothing may differ any more, so the second comparison
  // can include them.
  for (const computer of computers) if (!computer.syncsPasswords) await switchSetting(computer)
  const all = await contents()
  for (const [at, found] of all.entries()) {
    // A host or group may refer to a login by its id, which must exist on the same computer, or
    // the reference leads nowhere.
    const ids = new Set(found.map(({ id }) => id))
    for (const record of found)
      if ('config' in record && record.config.identityId)
        assert(ids.has(record.config.identityId), `${names[at]} lacks the login of ${nameOf(record)}`)
    const texts = (holders: Holder[]) => holders.map((record) => canonicalJson(contentOf(record))).toSorted()
    assert.deepEqual(texts(found), texts(all[0]!), `${names[at]} has other passwords than ${names[0]}`)
  }
  for (const { app } of computers) await app.quit()
  return { records: first!.length, kills }
}

interface Result {
  records: number
  kills: number
}

/**
 * Puts the password where `passwordOf` looks first: into the proxy if there is one, otherwise into
 * the config. The two must agree, or a typed password would not be found again.
 */
function withPassword(record: Holder, password: string): Holder {
  if (record.type === 'identity') return { ...record, password }
  const { proxy } = record.config
  return { ...record, config: { ...record.config, ...(proxy ? { proxy: { ...proxy, password } } : { password }) } }
}

const passwordOf = (record: Holder): string | null | undefined =>
  record.type === 'identity' ? record.password : (record.config.proxy?.password ?? record.config.password)
/**
 * Drops the conflict mark, so that a copy made by a conflict is tracked under the name of its
 * original.
 */
const nameOf = (record: Holder): string =>
  ('label' in record ? record.label : record.name).replaceAll(' (conflict)', '')
