import { readdirSync, readFileSync } from 'node:fs'

/** Kills the processes whose command line contains all these texts. */
export function killProcesses(...texts: string[]): void {
  for (const pid of findProcesses(...texts)) process.kill(pid, 'SIGKILL')
}

export function findProcesses(...texts: string[]): number[] {
  const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return pids.filter((pid) => texts.every((text) => commandLine(pid).includes(text))).map(Number)
}

function commandLine(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
  } catch {
    // The process has ended meanwhile.
    return ''
  }
}
