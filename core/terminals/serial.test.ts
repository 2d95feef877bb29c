/*
 * Opens both ends of a virtual cable through a running core and checks the data, the refused opens
 * and two ways a line can end. socat joins two pseudo-terminals, so what enters one comes out of
 * the other without hardware. The steps depend on their order: the busy check needs an open port,
 * and the cable goes last.
 */
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { readStream, startCore } from '../../test/core/core.ts'
import { eventually } from '../../test/core/sessions.ts'

const folder = mkdtempSync(join(tmpdir(), 'velmarch-serial-'))
const [near, far] = [join(folder, 'near'), join(folder, 'far')]
const cable = spawn('socat', [`pty,raw,echo=0,link=${near}`, `pty,raw,echo=0,link=${far}`])
let core: CoreClient
beforeAll(async () => {
  core = await startCore()
  // The links appear only once socat has made its terminals; an earlier open would fail as
  // missing.
  await eventually(() => existsSync(near) && existsSync(far))
})
afterAll(() => {
  core.close()
  cable.kill()
  rmSync(folder, { recursive: true })
})

const LINE = { baud: 115_200, dataBits: 8, stopBits: '1', parity: 'none', flow: 'none' } as const

test('a serial line carries data both ways', async () => {
  const open = core.methods['serial.open']
  const ends = await Promise.all([near, far].map((path) => open({ ...LINE, path })))
  const [one, other] = ends.map(({ sid }) => core.stream(sid)) as [
    ReturnType<typeof core.stream>,
    ReturnType<typeof core.stream>,
  ]
  const [atOne, atOther] = [readStream(one), readStream(other)]
  one.write('login: ')
  other.write('ann\r')
  await Promise.all([atOther.until('login: '), atOne.until('ann\r')])
  // The first open still holds the near port, so another one meets its lock.
  for (const [path, variant] of [[near, 'busy'] as const, [join(folder, 'none'), 'missing'] as const])
    await expect(open({ ...LINE, path })).rejects.toMatchObject({ code: 'SERIAL_OPEN_FAILED', details: { variant } })
  await one.close()
  await expect(one.exited).resolves.toEqual({ reason: 'closed' })
  // Without socat the far terminal has no partner left, which must count as a lost device.
  cable.kill()
  await expect(other.exited).resolves.toMatchObject({ reason: 'error', error: { kind: 'SERIAL_DISCONNECTED' } })
  await expect(core.methods['serial.list']({})).resolves.toHaveProperty('ports')
})
