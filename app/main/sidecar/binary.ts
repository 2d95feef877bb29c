import { join } from 'node:path'

export interface CoreLocation {
  env: Readonly<Record<string, string | undefined>>
  isPackaged: boolean
  /** Two levels above the folder of the main script. */
  appRoot: string
  platform: string
  arch: string
}

export function resolveCoreBinary(location: CoreLocation): string {
  const { env, isPackaged, appRoot, platform, arch } = location
  // The environment must not choose the program that an installed application starts.
  if (!isPackaged && env['VELMARCH_CORE_BIN']) return env['VELMARCH_CORE_BIN']
  const file = platform === 'win32' ? 'velmarch-core.exe' : 'velmarch-core'
  return join(appRoot, 'resources/bin', `${platform}-${arch}`, file)
}
