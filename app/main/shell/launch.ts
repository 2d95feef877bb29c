import { basename, dirname, join } from 'node:path'

/** Raw Ed25519 key in base64. A build without one cannot verify an update feed. */
export const UPDATE_PUBLIC_KEY = ''

export type SmokeMode = 'off' | 'full' | 'no-core' | 'headless'
type Environment = Readonly<Record<string, string | undefined>>

/** How this run was started: its folders, and the options from its arguments and environment. */
export type Launch = ReturnType<typeof readLaunch>

interface Start {
  args: readonly string[]
  env: Environment
  isPackaged: boolean
  appRoot: string
}

export function readLaunch({ args, env, isPackaged, appRoot }: Start) {
  // The environment must not control an installed application.
  const development = isPackaged ? {} : env
  const isTestMode = development['VELMARCH_E2E'] === '1'
  return {
    args,
    env,
    isPackaged,
    appRoot,
    installRoot: installRootOf(appRoot),
    entryPath: join(appRoot, 'dist/renderer/index.html'),
    smokeMode: parseSmokeMode(args),
    isTestMode,
    testPassphrase: (isTestMode && development['VELMARCH_TEST_SECRET_PASSPHRASE']) || null,
    userData: development['VELMARCH_PROFILE_DIR'] || undefined,
    devServer: development['VELMARCH_DEV_SERVER'] || undefined,
  }
}

/**
 * The package starts each version from a copy of its own, below "versions", which an update leaves in place. What
 * outlives this run, such as a link handler, has to name the installed files instead.
 */
function installRootOf(appRoot: string): string {
  const parent = dirname(appRoot)
  return basename(parent) === 'versions' ? dirname(parent) : appRoot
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
