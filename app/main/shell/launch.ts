import { join } from 'node:path'

export const APP_VERSION = '1.0.0'
/** Raw Ed25519, as base64. A build without one verifies no update feed. */
export const UPDATE_PUBLIC_KEY = ''

export type SmokeMode = 'off' | 'full' | 'no-core' | 'headless'
type Environment = Readonly<Record<string, string | undefined>>

/** How this run was started: where its files lie, and what its arguments and its environment ask for. */
export type Launch = ReturnType<typeof readLaunch>

interface Start {
  args: readonly string[]
  env: Environment
  isPackaged: boolean
  appRoot: string
}

export function readLaunch({ args, env, isPackaged, appRoot }: Start) {
  // An installed application is not steered by whoever sets its environment.
  const development = isPackaged ? {} : env
  const isTestMode = development['VELMARCH_E2E'] === '1'
  return {
    args,
    env,
    isPackaged,
    appRoot,
    entryPath: join(appRoot, 'dist/renderer/index.html'),
    smokeMode: parseSmokeMode(args),
    isTestMode,
    testPassphrase: (isTestMode && development['VELMARCH_TEST_SECRET_PASSPHRASE']) || null,
    userData: development['VELMARCH_PROFILE_DIR'] || undefined,
    devServer: development['VELMARCH_DEV_SERVER'] || undefined,
  }
}

export class UnknownSmokeMode extends Error {}

/** The first switch decides. An unknown mode is an error: a packaging script must not take it for a passed check. */
function parseSmokeMode(args: readonly string[]): SmokeMode {
  const given = args.find((arg) => arg === '--smoke-test' || arg.startsWith('--smoke-test='))
  if (given === undefined) return 'off'
  if (given === '--smoke-test') return 'full'
  const mode = given.slice('--smoke-test='.length)
  if (mode === 'no-core' || mode === 'headless') return mode
  throw new UnknownSmokeMode(`Unknown --smoke-test mode: ${mode}`)
}
