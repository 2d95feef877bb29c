import { execFileSync } from 'node:child_process'

export interface Process {
  pid: number
  line: string
}

/** Everything that a process has started, and what that has started. */
export function descendants(root: number): Process[] {
  const table = execFileSync('ps', ['-eo', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .trim()
    .split('\n')
    .map((row) => /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(row)!)
    .map(([, pid, parent, line]) => ({ pid: Number(pid), parent: Number(parent), line: line! }))
  const below = (parent: number): Process[] =>
    table.filter((entry) => entry.parent === parent).flatMap(({ pid, line }) => [{ pid, line }, ...below(pid)])
  return below(root)
}

export function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** The newest core that this process has started. */
export function killCore(): void {
  process.kill(descendants(process.pid).findLast(({ line }) => line.includes('core/main.ts'))!.pid, 'SIGKILL')
}
