import { execFileSync, spawnSync } from 'node:child_process'

export interface Process {
  pid: number
  line: string
}

/** All direct and indirect child processes. */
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

/** A zombie process does not count. */
export function isAlive(pid: number): boolean {
  const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' })
  return /^[^Z]/.test(stdout)
}

/** The core processes that this process has started, newest last. */
export function cores(): Process[] {
  return descendants(process.pid).filter(({ line }) => line.includes('core/main.ts'))
}

export function killCore(): void {
  process.kill(cores().at(-1)!.pid, 'SIGKILL')
}
