import { strict as assert } from 'node:assert'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { canonicalJson } from '#core-model/canonical-json'
import { writingOf } from '#core-model/records/stamps'
import type { Group, Host } from '#core-model/hosts/hosts'
import type { Identity } from '#core-model/keys/credentials'
import { createAccountSync } from '#sync/account/port'
import { eventually } from '../core/sessions.ts'
import { groupIn, hostIn, identityIn, keyIn } from '../profile/records.ts'
import { FaultySyncTool } from '../system/faulty-sync-tool.ts'
import { CHEAP, credentials, PASSWORD } from './accounts.ts'
import { startContainer, type TestContainer } from './container.ts'

type Holder = Host | Group | Identity

interface Trial {
  /** Of the account server. Without one, the computers share a folder. */
  serverUrl?: string
  folder: string
  steps: number
  /** A random integer below its argument, reproducible for the same seed. */
  random: (below: number) => number
}

interface Typed {
  step: number
  by: Computer
  /** Typed while passwords stayed on that computer, and not synced since. */
  isPrivate: boolean
}

interface Computer {
  name: string
  app: TestContainer
  hasJoined: boolean
  syncsPasswords: boolean
  /** The number of requests that still get through. */
  line: number
  /** By the names of records: the step in which the newest password was typed that was seen here. */
  seen: Map<string, number>
}

/**
 * Three computers with the same import join one account or folder, while lines and applications are cut off at random.
 * Each of them may keep its passwords to itself, and change its mind. What somebody has typed may only be replaced by what
 * was typed later, and whoever reads "Synced" has everything in common with the others.
 */
export async function tryToLosePasswords({ serverUrl, folder, steps, random }: Trial): Promise<{ records: number }> {
  const typed = new Map<string, Typed>()
  let step = 0
  const type = (by: Computer): string => {
    const password = `p${typed.size}`
    typed.set(password, { step, by, isPrivate: !by.syncsPasswords })
    return password
  }

  const start = (computer: Pick<Computer, 'name' | 'line'>) =>
    startContainer({
      dir: join(folder, computer.name),
      createSync: createAccountSync({
        deviceName: computer.name,
        platform: 'linux',
        appVersion: '1.0.0',
        kdfCost: CHEAP,
        async fetch(url, request) {
          if (computer.line <= 0) throw new TypeError('fetch failed')
          computer.line--
          const answer = await fetch(url, request)
          // The request has arrived, and its answer is lost.
          if (computer.line === 0 && random(2) === 0) throw new TypeError('fetch failed')
          return answer
        },
      }),
    })

  const names = ['first', 'second', 'third']
  const sharedFolder = (name: string) => join(folder, `shared by ${name}`)
  const copier = new FaultySyncTool(
    names.map((name) => join(sharedFolder(name), 'Velmarch Sync')),
    random,
  )
  let folderKey: Buffer | undefined
  const isAlwaysOn = random(3) === 0
  const computers: Computer[] = []
  for (const name of names) {
    const line = { name, line: Infinity }
    const computer = Object.assign(line, {
      app: await start(line),
      hasJoined: false,
      syncsPasswords: isAlwaysOn || random(2) === 0,
      seen: new Map<string, number>(),
    })
    computers.push(computer)
    const { app } = computer.app.container
    await app.settings.set({ 'sync.syncCredentials': computer.syncsPasswords })
    const vault = await app.vaults.personal()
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
    for (const record of [key, login, customer, gate, db, web, proxied]) await app.entities.save(record)
    await app.entities.save(hostIn(vault, { label: `own ${name}`, address: name }))
    await look(computer)
  }

  async function records({ app }: Computer): Promise<Holder[]> {
    const { entities } = app.container.app
    const identities = await entities.listAll('identity')
    return [...(await entities.listAll('host')), ...(await entities.listAll('group')), ...identities]
  }

  /** Nothing that was seen here may give way to what is older. */
  async function look(computer: Computer): Promise<void> {
    const shown = new Map<string, number>()
    for (const record of await records(computer)) {
      const password = passwordOf(record)
      if (!password) continue
      const { step: at, by, isPrivate } = typed.get(password)!
      assert(!isPrivate || by === computer, `${password} has left ${by.name}`)
      const name = nameOf(record)
      shown.set(name, Math.max(at, shown.get(name) ?? -1))
    }
    for (const [name, at] of computer.seen)
      assert((shown.get(name) ?? -1) >= at, `${computer.name} has lost the password of ${name}`)
    computer.seen = shown
  }

  async function joinOthers(computer: Computer): Promise<void> {
    const { invoke, container } = computer.app
    if (!serverUrl) {
      const location = sharedFolder(computer.name)
      const file = join(location, 'Velmarch Sync', 'velmarch-key.json')
      mkdirSync(dirname(file), { recursive: true })
      // The data may arrive much later.
      if (folderKey) writeFileSync(file, folderKey)
      await container.app.folderSync.enable({ location, label: 'shared', passphrase: 'a passphrase of several words' })
      folderKey ??= readFileSync(file)
    } else if (computers.some(({ hasJoined }) => hasJoined)) await invoke('account.login', credentials(serverUrl))
    else await invoke('account.signup', { ...credentials(serverUrl), name: 'Ada' })
  }

  async function sync(computer: Computer): Promise<void> {
    const { invoke, container } = computer.app
    if (computer.hasJoined) await invoke('sync.now')
    // The only thing that a person is asked for.
    if (serverUrl && computer.line > 0 && (await container.app.account.status()).locked)
      await invoke('account.unlock', { password: PASSWORD })
  }

  async function restart(computer: Computer): Promise<void> {
    await computer.app.close()
    computer.app = await start(computer)
    computer.hasJoined = serverUrl
      ? (await computer.app.container.app.account.status()).mode === 'account'
      : computer.app.container.app.folderSync.isOn
  }

  async function switchSetting(computer: Computer): Promise<void> {
    computer.syncsPasswords = !computer.syncsPasswords
    await computer.app.container.app.settings.set({ 'sync.syncCredentials': computer.syncsPasswords })
    if (computer.syncsPasswords)
      for (const record of await records(computer)) {
        const own = typed.get(passwordOf(record) ?? '')
        // For the others, it is changed now.
        if (own?.isPrivate) Object.assign(own, { isPrivate: false, step })
      }
  }

  const actions: ((computer: Computer) => Promise<unknown>)[] = [
    async (computer) => {
      const all = await records(computer)
      const record = all[random(all.length)]!
      const password = type(computer)
      await computer.app.container.app.entities.save(withPassword(record, password))
    },
    async (computer) => {
      const hosts = await computer.app.container.app.entities.listAll('host')
      const host = hosts[random(hosts.length)]!
      await computer.app.container.app.entities.save({ ...host, notes: `${host.notes}${step}.` })
    },
    async (computer) => (isAlwaysOn ? undefined : switchSetting(computer)),
    async (computer) => {
      computer.line = random(3) > 0 ? Infinity : random(12)
    },
    restart,
    sync,
    sync,
    sync,
  ]

  for (step = 1; step <= steps; step++) {
    const computer = computers[random(3)]!
    const isFirst = !computers.some(({ hasJoined }) => hasJoined)
    if (!computer.hasJoined && random(3) === 0) {
      if (!isFirst) computer.line = random(2) === 0 ? Infinity : random(14)
      await joinOthers(computer).catch(() => {})
      computer.hasJoined = serverUrl
        ? (await computer.app.container.app.account.status()).mode === 'account'
        : computer.app.container.app.folderSync.isOn
      if (random(2) === 0) await restart(computer)
    } else await actions[random(actions.length)]!(computer)
    await look(computer)
    if (!serverUrl && random(3) === 0) await copier.copySome()
  }

  step++
  for (const computer of computers) {
    computer.line = Infinity
    if (!computer.hasJoined) await joinOthers(computer)
    computer.hasJoined = true
  }
  const contents = async () => {
    for (let round = 0; round < 6; round++)
      for (const computer of computers) {
        if (!serverUrl) await copier.copyAll()
        await sync(computer)
        await look(computer)
      }
    for (const { app } of computers)
      await eventually(async () => {
        const { status, pending } = await app.invoke('sync.status')
        assert(status !== 'error' && status !== 'offline')
        return status === 'idle' && pending === 0
      })
    return Promise.all(computers.map(records))
  }
  const withoutPasswords = (all: Holder[]) =>
    all
      .flatMap((record) => (record.type === 'identity' ? [] : [record]))
      .map((record) => `${record.id} ${nameOf(record)} ${'notes' in record ? record.notes : ''}`)
      .toSorted()
  const [first, ...others] = await contents()
  for (const other of others) assert.deepEqual(withoutPasswords(other), withoutPasswords(first!))
  if (isAlwaysOn) {
    const texts = first!.map((record) => canonicalJson(writingOf({ ...record, id: '' })))
    assert.equal(new Set(texts).size, texts.length, 'equal records are there twice')
  }

  step++
  for (const computer of computers) if (!computer.syncsPasswords) await switchSetting(computer)
  const all = await contents()
  for (const [at, found] of all.entries()) {
    const ids = new Set(found.map(({ id }) => id))
    for (const record of found)
      if ('config' in record && record.config.identityId)
        assert(ids.has(record.config.identityId), `${names[at]} lacks the login of ${nameOf(record)}`)
  }
  for (const { app } of computers) await app.close()
  return { records: first!.length }
}

function withPassword(record: Holder, password: string): Holder {
  if (record.type === 'identity') return { ...record, password }
  const { proxy } = record.config
  return { ...record, config: { ...record.config, ...(proxy ? { proxy: { ...proxy, password } } : { password }) } }
}

const passwordOf = (record: Holder): string | null | undefined =>
  record.type === 'identity' ? record.password : (record.config.proxy?.password ?? record.config.password)
const nameOf = (record: Holder): string =>
  ('label' in record ? record.label : record.name).replaceAll(' (conflict)', '')
