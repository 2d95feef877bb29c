import { clamp } from './sections.ts'

/** Processor time since the system started, in clock ticks. */
export interface CpuCounters {
  total: number
  idle: number
}

/** Parses the first line of /proc/stat. The last two values, the time of guests, are already included in others. */
export function linuxCounters(ticks: number[]): CpuCounters {
  return { total: sum(ticks.slice(0, 8)), idle: sum(ticks.slice(3, 5)) }
}

/** Null if no time has passed between the two readings. */
export function busyPercent(before: CpuCounters, after: CpuCounters): number | null {
  const total = after.total - before.total
  return total > 0 ? clamp((100 * (total - (after.idle - before.idle))) / total, 0, 100) : null
}

export function sum(figures: readonly (number | undefined)[]): number {
  return figures.reduce<number>((total, figure = 0) => total + figure, 0)
}
