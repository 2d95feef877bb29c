import { readdirSync, readFileSync } from 'node:fs'

/** Kills the processes whose command line contains all these texts. */
export function killProcesses(...texts: string[]): void {
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    const line = commandLine(pid)
    if (texts.every((text) => line.includes(text))) process.kill(Number(pid), 'SIGKILL')
  }
}

function commandLine(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
  } catch {
    // The process has ended meanwhile.
    return ''
  }
}
