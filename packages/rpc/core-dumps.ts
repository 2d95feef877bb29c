import { writeFileSync } from 'node:fs'

/** What Linux puts into a core dump unless somebody has chosen otherwise. */
const USUAL_PARTS = '0x33'

/**
 * Leaves the memory of this process, and of those that it starts, out of their core dumps: it holds passwords. A limit
 * for the size of dumps would not do, since it does not apply where the system hands them to a program.
 */
export function keepMemoryOutOfDumps(): void {
  setDumpedParts('self', '0')
}

/** For a program of the person's own, and those that it starts. */
export function allowMemoryInDumps(pid: number): void {
  setDumpedParts(pid, USUAL_PARTS)
}

function setDumpedParts(pid: number | 'self', parts: string): void {
  try {
    writeFileSync(`/proc/${pid}/coredump_filter`, parts, { flag: 'r+' })
  } catch {
    // The process has ended, or this system has no such file.
  }
}
