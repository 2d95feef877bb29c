import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

const TIMEOUT_MS = 15_000
const MAX_OUTPUT_BYTES = 16 * 2 ** 20

/** Returns the standard output. An error carries `stderr`, and as `code` the exit status or the system's error code. */
export async function runTool(file: string, args: string[]): Promise<string> {
  const options = { timeout: TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true }
  return (await promisify(execFile)(file, args, options)).stdout
}
