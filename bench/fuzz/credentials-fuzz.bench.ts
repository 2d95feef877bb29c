// Computers share a folder and change the password and the login of one host, while "Sync keys and identities" is switched
// off and on. Short histories, of which a failing one is printed. Pass a seed as argument to repeat them.
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setLogSink } from '#core-model/logger'
import { enable, type FolderDevice, openFolderDevice } from '../../test/profile/folder-trial.ts'
import { hostIn, identityIn } from '../../test/profile/records.ts'
import { FaultySyncTool } from '../../test/system/faulty-sync-tool.ts'
import { random } from '../shared/random.ts'

const ROUNDS = 100
const STEPS = 12

type Kind = 'password' | 'login'

/**
 * `isOn` repeats the setting of the application, so `switchSetting` has to change both.
 */
interface Computer extends FolderDevice {
  name: string
  isOn: boolean
  /** The step in which the newest one was typed that was seen here. */
  seen: Record<Kind, number>
  /** All that were ever seen here. */
  known: Set<string>
}

/**
 * One password as it was typed. `isPrivate` means that it was typed while syncing was off and must
 * not show up elsewhere; `isSent`, that another computer has already shown it.
 */
interface Typed {
  step: number
  by: Computer
  isPrivate: boolean
  isSent: boolean
}

setLogSink(() => {})
for (let round = 1; round <= ROUNDS; round++) {
  const history: string[] = []
  // Odd rounds have three computers, even ones two. The history is filled while the round runs, so
  // it is there to print when `play` fails.
  await play(2 + (round % 2), history).catch((error: unknown) => {
    console.log(history.join('\n'))
    throw error
  })
  if (round % 50 === 0) console.log(`${round} histories of ${STEPS} steps`)
}

async function play(count: number, history: string[]): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-credentials-'))
  const places = Array.from({ length: count }, (_, n) => join(folder, `${n}`))
  for (const place of places) mkdirSync(place)
  const tool = new FaultySyncTool(
    places.map((place) => join(place, 'Velmarch Sync')),
    random,
  )
  const computers: Computer[] = []
  for (const [n, place] of places.entries()) {
    // Copying before each computer joins lets it find what the earlier ones have written.
    await tool.copyAll()
    const device = await openFolderDevice({ path: ':memory:' })
    await enable(device, place)
    computers.push({ ...device, name: `${n}`, isOn: true, seen: { password: -1, login: -1 }, known: new Set() })
  }

  // Each text contains its step, and a step types at most one, so the text alone tells who typed
  // it and when.
  const typed = new Map<string, Typed>()
  let step = 0

  /** What is typed into the host, and into the identity with which it logs in. */
  async function shownOn({ app }: Computer): Promise<[Kind, string][]> {
    const passwords = new Map((await app.entities.listAll('identity')).map(({ id, password }) => [id, password]))
    return (await app.entities.listAll('host')).flatMap(({ config }) => {
      const shown: [Kind, string | null | undefined][] = [
        ['password', config.password],
        ['login', passwords.get(config.identityId ?? '')],
      ]
      // A host without a password, or without an identity that has one, adds nothing for that
      // kind.
      return shown.flatMap(([kind, text]): [Kind, string][] => (text ? [[kind, text]] : []))
    })
  }

  /** What was seen only gives way to what is newer, or where credentials stay, to what others have changed. */
  async function look(computer: Computer): Promise<void> {
    const now = { password: -1, login: -1 }
    const news = new Set<Kind>()
    for (const [kind, text] of await shownOn(computer)) {
      // Each text that is shown must have been typed in this round, which is why `edit` enters it
      // before it saves.
      const origin = typed.get(text)!
      if (origin.by !== computer) origin.isSent = true
      if (origin.isPrivate && origin.by !== computer) throw new Error(`${text} has left ${origin.by.name}`)
      if (!computer.known.has(text)) news.add(kind)
      computer.known.add(text)
      now[kind] = Math.max(now[kind], origin.step)
    }
    // With syncing on, the newest step may never go back. With it off, it may, but only for a text
    // that is new here. If step 5 was seen and now step 3 shows, that passes only where syncing is
    // off and the text of step 3 was not known before.
    for (const kind of ['password', 'login'] as const)
      if (now[kind] < computer.seen[kind] && (computer.isOn || !news.has(kind)))
        throw new Error(`${computer.name} has lost the ${kind} of step ${computer.seen[kind]}`)
    computer.seen = now
  }

  async function switchSetting(computer: Computer): Promise<void> {
    computer.isOn = !computer.isOn
    history.push(`${step}. ${computer.name} switches ${computer.isOn ? 'on' : 'off'}`)
    await computer.app.settings.set({ 'sync.syncCredentials': computer.isOn })
    if (!computer.isOn) return
    for (const [, text] of await shownOn(computer)) {
      const origin = typed.get(text)!
      // For the others, it is changed now.
      if (origin.by === computer && !origin.isSent) Object.assign(origin, { isPrivate: false, step })
    }
  }

  async function edit(computer: Computer): Promise<void> {
    const { app, isOn, name } = computer
    const hosts = await app.entities.listAll('host')
    const host = hosts[random(hosts.length)]!
    const kind = (['password', 'login', 'note'] as const)[random(3)]!
    history.push(`${step}. ${name} edits the ${kind}`)
    // This saves the host with the credentials it has, so a mere note must not bring an older
    // password back.
    if (kind === 'note') {
      await app.entities.save({ ...host, notes: `${host.notes}${step}.` })
      return
    }
    const text = `${kind} ${step}`
    typed.set(text, { step, by: computer, isPrivate: !isOn, isSent: false })
    const login = identityIn({ id: host.vaultId }, { password: text })
    // The identity is saved before the host that points to it. The host's own password stays as it
    // is.
    if (kind === 'login') await app.entities.save(login)
    const change = kind === 'login' ? { identityId: login.id } : { password: text }
    await app.entities.save({ ...host, config: { ...host.config, ...change } })
  }

  async function syncAll(): Promise<void> {
    // One turn is not enough: the first computer syncs before the others have written, and gets
    // their changes only in the next turn.
    for (let turn = 0; turn < 4; turn++)
      for (const computer of computers) {
        await tool.copyAll()
        const { errors } = await computer.folderSync.syncNow()
        if (errors.length > 0) throw new Error(errors.join())
        await look(computer)
      }
  }

  // The only host has to reach every computer before the steps begin, as `edit` picks from the
  // hosts it finds and expects at least one.
  await computers[0]!.app.entities.save(hostIn(await computers[0]!.app.vaults.personal()))
  for (const computer of computers) if (random(2) === 0) await switchSetting(computer)
  await syncAll()
  for (step = 1; step <= STEPS; step++) {
    const computer = computers[random(count)]!
    // Of six values, one switches the setting, two edit and three sync.
    const fate = random(6)
    if (fate === 0) await switchSetting(computer)
    else if (fate < 3) await edit(computer)
    else {
      const isCopied = random(2) === 0
      if (isCopied) await tool.copySome()
      history.push(`${step}. ${isCopied ? 'some files are copied, ' : ''}${computer.name} syncs`)
      // Errors of this sync are not looked at, as the tool may have copied only some of the files.
      // In `syncAll`, which copies all of them first, any error ends the round.
      await computer.folderSync.syncNow()
    }
    await look(computer)
  }
  // First everything settles with the settings as they are, which still checks that private
  // passwords stay. Then syncing goes on everywhere, and after that all computers must show the
  // same.
  await syncAll()
  for (const computer of computers) if (!computer.isOn) await switchSetting(computer)
  await syncAll()
  const ends = []
  // Sorting makes the order of the hosts irrelevant, so equal contents give equal strings and the
  // set keeps just one.
  for (const computer of computers) ends.push((await shownOn(computer)).map(String).toSorted().join('; '))
  if (new Set(ends).size > 1) throw new Error(`They end with ${ends.join(' | ')}`)
  for (const { app } of computers) await app.close()
  rmSync(folder, { recursive: true })
}
