/*
 * Drives the first window through injected scripts to check a started application. The steps run
 * in order, each needing the one before, and log their success. A failed step or the overall limit
 * ends in a logged FAIL and status 1, not in an exception.
 */
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as sleep } from 'node:timers/promises'
import { VELMARCH_BRIDGE_KEYS } from '../../bridge/bridge.ts'

export type SmokeMode = 'off' | 'full'

const LIMIT_MS = 60_000

/** The first switch decides. An unknown mode is an error: a packaging script must not take it for a passed check. */
export function parseSmokeMode(args: string[]): SmokeMode {
  const given = args.find((arg) => arg === '--smoke-test' || arg.startsWith('--smoke-test='))
  if (given === undefined) return 'off'
  if (given === '--smoke-test') return 'full'
  throw new Error(`Unknown --smoke-test mode: ${given.slice('--smoke-test='.length)}`)
}

interface SmokeDeps {
  /** Runs a script in the page of the first window. */
  run: (script: string) => Promise<unknown>
  coreHello: () => Promise<string>
  log: (line: string) => void
}

/** Proves that window, bridge, core and a shell work together; answers the status to exit with. */
export async function runSmokeTest({ run, coreHello, log }: SmokeDeps): Promise<0 | 1> {
  const step = (text: string) => log(`smoke: ${text}`)
  const steps = async () => {
    await waitFor(
      run,
      `document.querySelector('[data-testid=terminal]') !== null`,
      'renderer did not render the app frame',
    )
    // Both lists are sorted, so only a missing or an extra key fails. Without a bridge the found
    // list is empty.
    const expected = VELMARCH_BRIDGE_KEYS.toSorted().join(',')
    const found = String(await run(`Object.keys(globalThis.velmarch ?? {}).sort().join(',')`))
    if (found !== expected) throw new Error(`window.velmarch exposes [${found}], expected [${expected}]`)
    step(`renderer ok (window.velmarch: ${expected})`)

    step(`node:sqlite ok (sqlite ${sqliteVersion()})`)
    step(`core.hello ok (velmarch-core ${await coreHello()})`)

    await run(`document.querySelector('form').requestSubmit()`)
    const prompt = `document.querySelector('.xterm-rows')?.textContent.trim()`
    await waitFor(run, `Boolean(${prompt})`, 'the local shell did not answer')
    step('shell ok')
  }
  // `ref: false` keeps this timer from holding the process open after a pass.
  const limit = sleep(LIMIT_MS, undefined, { ref: false }).then(() => {
    throw new Error(`timed out after ${LIMIT_MS} ms`)
  })
  try {
    // The race does not cancel the steps: after a timeout they may still be running when 1 is
    // returned.
    await Promise.race([steps(), limit])
    step('PASS')
    return 0
  } catch (error) {
    step(`FAIL ${(error as Error).message}`)
    return 1
  }
}

async function waitFor(run: SmokeDeps['run'], condition: string, failure: string): Promise<void> {
  // Checks about every 100 ms for 15 s. A script that never settles is not caught here but by the
  // overall limit.
  for (const end = Date.now() + 15_000; Date.now() < end; await sleep(100)) if (await run(condition)) return
  throw new Error(failure)
}

function sqliteVersion(): string {
  // A database in memory leaves no file behind.
  const database = new DatabaseSync(':memory:')
  try {
    return String(database.prepare('select sqlite_version() as version').get()?.['version'])
  } finally {
    database.close()
  }
}
