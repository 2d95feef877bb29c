import assert from 'node:assert/strict'
import { randomBytes, randomInt } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { ForwardKind, type PortForwardRule } from '#core-model/records/forwards'
import { addTrustedHost, startContainer } from '../main/container.ts'
import { startEcho } from '../servers/echo.ts'
import { startLink } from '../servers/link.ts'
import { killCore } from '../system/processes.ts'
import { accepts, startSlowLine } from '../servers/servers.ts'
import { eventually, openRequest } from '../core/sessions.ts'
import { makeFolder, startSshServer } from '../servers/sshd.ts'

export const FAULTS = ['sshd killed', 'core killed', 'link silent', 'sshd killed twice', 'cable pulled'] as const
export type Fault = (typeof FAULTS)[number]

/** At this speed the files take two seconds, so that a fault mostly interrupts them. */
const BYTES_PER_SECOND = 5_000_000
const LATEST_FAULT_MS = 2000
const SIZES = [0, 1, 40_000, 6_000_000, ...Array.from({ length: 30 }, (_, index) => 1000 * index), 3_000_000]
/** Makes a silent connection fail after seconds, not minutes. */
const IMPATIENT = { keepaliveIntervalSec: 1, keepaliveCountMax: 3 }

/**
 * Runs the whole main process with a terminal and three forwards, used through its router like a window would. Each
 * round copies a folder, and fails if something is reported as done too early, does not end, or does not recover. Only
 * root can create the cable.
 */
export async function startFaultRun({ hasCable = false } = {}) {
  const [server, echo, main] = await Promise.all([startSshServer(), startEcho(), startContainer()])
  const { invoke, send, heard, until } = main
  const line = await startSlowLine(server.port, BYTES_PER_SECOND)
  const link = hasCable ? await startLink(line.port, server.folder) : undefined
  const host = await addTrustedHost(
    main,
    { ...server, host: link?.address ?? server.host },
    { sshPort: line.port, ...IMPATIENT },
  )
  const rules = await Promise.all(ForwardKind.options.map((kind) => echo.ruleVia(host, kind)))
  for (const rule of rules) await main.container.app.entities.save(rule)
  const files = new Map(SIZES.map((size, index) => [`file ${index}`, randomBytes(size)]))
  const source = join(makeFolder(server), 'tree')
  mkdirSync(source)
  for (const [name, bytes] of files) writeFileSync(join(source, name), bytes)

  let sessionId = ''
  /** Opens what the person opens at first and after a crash of the core. Everything else must recover by itself. */
  const openAll = async (): Promise<void> => {
    ;({ sessionId } = await invoke('session.open', openRequest({ hostId: host.id })))
    // The host releases a remote port shortly after its client has disconnected.
    await eventually(async () => !(await accepts(rules.find(({ kind }) => kind === 'remote')!.bindPort)))
    for (const { id: ruleId } of rules) await invoke('fwd.start', { ruleId })
  }

  const carries = async (rule: PortForwardRule): Promise<boolean> => {
    const sent = randomBytes(100_000)
    const back = await echo.through(rule, sent).catch(() => Buffer.of())
    assert(back.equals(sent.subarray(0, back.length)), `a ${rule.kind} forward changed its data`)
    return back.length === sent.length
  }

  const assertAllWorks = async (): Promise<void> => {
    await eventually(() => heard('session.state').findLast((one) => one.sessionId === sessionId)?.state === 'ready')
    // Keys right after a drop are meant for the old shell.
    await eventually(() => !heard('session.cutLine').findLast((one) => one.sessionId === sessionId)?.isCut)
    const word = randomInt(1e9)
    await send('session.write', { sessionIds: [sessionId], data: `echo $((${word} + 1))\r` })
    await eventually(() => Buffer.concat(heard('session.data').map(({ data }) => data)).includes(`${word + 1}`))
    for (const rule of rules) {
      await eventually(() => heard('fwd.state').findLast(({ ruleId }) => ruleId === rule.id)?.state === 'active')
      assert(await carries(rule), `an active ${rule.kind} forward carries nothing`)
    }
  }

  /** Interrupts the terminal and the forwards while they log in again. */
  const strikeLogins = async (): Promise<void> => {
    const { connections } = await main.container.sessions()
    await eventually(() => server.children().length > 0)
    await delay(randomInt(LATEST_FAULT_MS / 10))
    server.dropConnections()
    const struck = connections.list()
    await eventually(() => struck.every(({ closed }) => closed))
  }

  /** Settles when the terminal and every forward have reported the fault to windows. */
  const strike = async (fault: Fault): Promise<void> => {
    const [states, statuses] = [heard('session.state').length, heard('fwd.state').length]
    if (fault === 'core killed') killCore()
    else if (fault === 'link silent') line.stall()
    else if (fault === 'cable pulled') link!.pull()
    else server.dropConnections()
    await eventually(() => heard('session.state').length > states)
    const hasTold = ({ id }: PortForwardRule) =>
      heard('fwd.state').some(({ ruleId, error }, index) => index >= statuses && ruleId === id && error)
    await eventually(() => rules.every(hasTold))
    if (fault === 'sshd killed twice') await strikeLogins()
    // So the first attempt to reconnect mostly fails.
    if (fault === 'cable pulled') await delay(randomInt(LATEST_FAULT_MS * 2)).then(link!.plug)
  }

  const outcomeOf = async ({ xferId }: { xferId: string }) =>
    (await until('xfer.done', (done) => done.xferId === xferId)).status

  /** Returns how the copy came to its end. */
  const round = async (fault: Fault): Promise<'untouched' | 'retried' | 'resumed' | 'begun again'> => {
    const dir = makeFolder(server)
    const isUpload = randomInt(2) === 0
    const begin = (sftpId: string) => {
      const [here, there] = [{ kind: 'local' }, { kind: 'sftp', sftpId }] as const
      const [from, to] = isUpload ? [here, there] : [there, here]
      // Existing files are skipped, so a file that got its name too early stays wrong.
      return invoke('xfer.start', {
        src: { target: from, paths: [source] },
        dst: { target: to, dir },
        conflict: 'skip',
      })
    }
    const openFiles = async () => (await invoke('sftp.open', { hostId: host.id })).sftpId
    const isWhole = (name: string) => readFileSync(join(dir, 'tree', name)).equals(files.get(name)!)

    await send('session.write', { sessionIds: [sessionId], data: 'while sleep 0.1; do date; done\r' })
    const first = await begin(await openFiles())
    await delay(randomInt(LATEST_FAULT_MS))
    const calls = Promise.all(rules.map(carries))
    await delay(randomInt(30))
    await Promise.all([strike(fault), calls])
    const outcome = await outcomeOf(first)
    for (const name of files.keys())
      if (outcome === 'ok' || existsSync(join(dir, 'tree', name))) assert(isWhole(name), `${name} is not whole`)

    if (fault === 'core killed') await openAll()
    await assertAllWorks()
    const sftpId = await openFiles()
    const [kept] = await invoke('xfer.unfinished.list')
    const way = outcome === 'ok' ? 'untouched' : fault !== 'core killed' ? 'retried' : kept ? 'resumed' : 'begun again'
    if (way === 'retried') assert.equal(await outcomeOf(await invoke('xfer.retry', first)), 'ok')
    if (way === 'resumed') assert.equal(await outcomeOf(await invoke('xfer.unfinished.resume', { id: kept!.id })), 'ok')
    if (way === 'begun again') assert.equal(await outcomeOf(await begin(sftpId)), 'ok')
    assert.deepEqual(readdirSync(join(dir, 'tree')).toSorted(), [...files.keys()].toSorted())
    assert([...files.keys()].every(isWhole), 'the copy differs')
    await invoke('sftp.close', { sftpId })
    await invoke('xfer.clearFinished')
    assert.deepEqual(await invoke('xfer.unfinished.list'), [])
    rmSync(dir, { recursive: true })
    return way
  }

  const stop = async (): Promise<void> => {
    try {
      await main.close()
      await eventually(() => server.children().length === 0)
      for (const { bindPort } of rules) assert(!(await accepts(bindPort)), 'a port stayed open')
    } finally {
      for (const helper of [link, line, echo]) helper?.stop()
      await server.stop()
    }
  }

  await openAll()
  await assertAllWorks()
  return { round, stop }
}
