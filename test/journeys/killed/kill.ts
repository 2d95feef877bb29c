import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as delay } from 'node:timers/promises'
import { openApp } from '../../profile/profile.ts'

export const STEPS = ['import', 'copy', 'move', 'restore']

/**
 * Kills a process at a random time after a step on the profile has started, and checks the result: the profile opens,
 * each group has all its hosts, and each host its password. Returns the step in which the process was killed.
 */
export async function killDuring(step: string, path: string, hostCount: number): Promise<string> {
  const script = join(import.meta.dirname, 'busy-profile.ts')
  const child = spawn(process.execPath, [script, path, String(hostCount)], { stdio: ['ignore', 'pipe', 'inherit'] })
  const closed = once(child, 'close')
  let lastStep = ''
  createInterface(child.stdout).on('line', (line) => {
    lastStep = line
    // A step takes about this long.
    if (line === step) void delay(Math.random() * hostCount * 0.4).then(() => child.kill('SIGKILL'))
  })
  assert.deepEqual(await closed, [null, 'SIGKILL'])

  const app = await openApp(path)
  try {
    const hosts = await app.entities.listAll('host')
    const groups = await app.entities.listAll('group')
    assert.equal(hosts.length, groups.length * hostCount)
    for (const { id } of groups) assert.equal(hosts.filter((host) => host.parentGroupId === id).length, hostCount)
    assert.ok(hosts.every(({ config }) => config.password === 'hunter2'))
    if (lastStep === 'move') assert.ok(groups.length !== 1 && groups.length <= 2, 'a move was left half done')
  } finally {
    await app.close()
  }
  return lastStep
}
