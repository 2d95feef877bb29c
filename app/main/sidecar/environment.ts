import { delimiter } from 'node:path'

/** Variables that control this run. Not all with the prefix: some are the person's own, for the command line tool. */
const OWN_SWITCHES = /^VELMARCH_(?:E2E|TEST_.*|SMOKE_.*|PROFILE_DIR|DEV_SERVER|CORE_BIN|TITLEBAR)$/
const SET_BY_NPM = /^(?:npm_.*|INIT_CWD|NODE|COLOR)$/
/** The last of the folders that npm puts before the person's own in PATH. */
const LAST_OF_NPM = /[\\/]node-gyp-bin$/
const PACKAGE_PROGRAMS = /[\\/]node_modules[\\/]\.bin$/

/** The person's environment as it was before our start: for editors, and for the core, whose shells inherit it. */
export function userEnvironment(env = process.env): NodeJS.ProcessEnv {
  const isFromNpm = env['npm_execpath'] !== undefined
  const kept = Object.entries(env).filter(([name]) => !OWN_SWITCHES.test(name) && !(isFromNpm && SET_BY_NPM.test(name)))
  return { ...Object.fromEntries(kept), ...(isFromNpm && { PATH: withoutNpmFolders(env['PATH'] ?? '') }) }
}

/** In development the core runs on the same Node.js as the application, whatever else is installed. */
export const coreEnvironment = (): NodeJS.ProcessEnv => ({ ...userEnvironment(), VELMARCH_NODE: process.execPath })

function withoutNpmFolders(path: string): string {
  const folders = path.split(delimiter)
  const last = folders.findLastIndex((folder) => LAST_OF_NPM.test(folder))
  const isNpms = (folder: string) => LAST_OF_NPM.test(folder) || PACKAGE_PROGRAMS.test(folder)
  return folders.filter((folder, at) => at > last || !isNpms(folder)).join(delimiter)
}
