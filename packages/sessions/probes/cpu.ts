import { clamp } from './sections.ts'

/** Time spent since the start, in the system's own ticks. */
export interface CpuCounters {
  total: number
  idle: number
}

/** From the first line of /proc/stat. Its last two figures, the time of guests, are part of the others already. */
export function linuxCounters(ticks: number[]): CpuCounters {
  return { total: sum(ticks.slice(0, 8)), idle: sum(ticks.slice(3, 5)) }
}

/** Null when no time has passed between the two. */
export function busyPercent(before: CpuCounters, after: CpuCounters): number | null {
  const total = after.total - before.total
  return total > 0 ? clamp((100 * (total - (after.idle - before.idle))) / total, 0, 100) : null
}

export function sum(figures: readonly (number | undefined)[]): number {
  return figures.reduce<number>((total, figure = 0) => total + figure, 0)
}
