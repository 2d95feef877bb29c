/*
 * Takes quick samples of processor, memory and disk use on Linux, macOS and BSD. One command
 * prints an `os` line and then the raw figures of that system; `parseMetricsOutput` picks the
 * matching reader, and `metricsView` turns the reading into percentages and bytes. Linux and BSD
 * give running counters, so their processor load needs the previous reading, which `MetricsReader`
 * keeps for each connection. macOS gives a load at once. Failures end as a state of the sample,
 * not as an exception.
 */
import type { MetricsSample } from '#contract/ipc/views/host-status'
import { createLogger } from '#core-model/logger'
import { toErrorData } from '../connect/errors.ts'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import { busyPercent, type CpuCounters, linuxCounters, sum } from './cpu.ts'
import { clamp, wordsOf } from './sections.ts'

/**
 * The `os` line tells the parser which names to expect, and the line `df` marks where the single
 * disk line follows. The empty `echo` at the start closes a line left open by a login script, so
 * that `os` begins a new one.
 */
const METRICS_COMMAND = `LC_ALL=C; export LC_ALL; echo
if [ -r /proc/stat ] && [ -r /proc/meminfo ]; then
  echo "os linux"
  head -n 1 /proc/stat
  grep -E '^(MemTotal|MemAvailable|MemFree|Buffers|Cached):' /proc/meminfo
elif [ "$(uname -s 2>/dev/null)" = Darwin ]; then
  echo "os darwin"
  echo "ncpu $(sysctl -n hw.ncpu)"
  echo "memsize $(sysctl -n hw.memsize)"
  vm_stat | grep -E '^(Mach Virtual Memory Statistics|Pages active|Pages wired down|Pages occupied by compressor)'
  echo "pscpu $(ps -A -o %cpu= | awk '{s+=$1} END {print s+0}')"
elif sysctl -n kern.cp_time >/dev/null 2>&1; then
  echo "os bsd"
  echo "cp_time $(sysctl -n kern.cp_time)"
  echo "physmem $(sysctl -n hw.physmem)"
  echo "pagesize $(sysctl -n hw.pagesize)"
  echo "free $(sysctl -n vm.stats.vm.v_free_count 2>/dev/null)"
  echo "inactive $(sysctl -n vm.stats.vm.v_inactive_count 2>/dev/null)"
else
  echo "os unknown"
fi
echo "df"
df -kP / 2>/dev/null | tail -n 1`
/** Runs in sh, because fish and csh could not parse it. */
const READING = { command: 'sh', stdin: METRICS_COMMAND, timeoutMs: 4000, maxOutputBytes: 16 * 1024 }
const DEFAULT_PAGE_SIZE = 4096

const logger = createLogger('session-services:metrics')

/**
 * Both in bytes.
 */
type Used = { used: number; total: number }

export interface Reading {
  /**
   * Running totals, which say nothing about the current load until they are compared with an
   * earlier reading.
   */
  cpuCounters?: CpuCounters
  /** Set if the system has no counters. */
  cpuPercent?: number
  mem?: Used
  disk?: Used
}

/** Reads the metrics that are shown above a terminal. */
export class MetricsReader {
  readonly #pool: ConnectionPool
  /** By connection: after a reconnect, the host may have been restarted, which resets its counters. */
  readonly #previous = new WeakMap<PoolConnection, Reading>()

  constructor(pool: ConnectionPool) {
    this.#pool = pool
  }

  /** Never rejects. */
  async sample(connection: PoolConnection | undefined): Promise<MetricsSample> {
    if (!connection) return { state: 'unavailable' }
    try {
      // No signal is passed, so a sample ends with the command or its timeout.
      const { stdout, exitCode } = await this.#pool.exec(connection, READING)
      const reading = parseMetricsOutput(stdout)
      // Without an exit code the host was too busy to answer in time, which is when metrics matter most. It is asked
      // again.
      if (!reading) return { state: exitCode === null ? 'unavailable' : 'unsupported' }
      // The old reading has to be fetched before the new one replaces it. On the first sample of a
      // connection there is none, and the load of a system with counters is null.
      const previous = this.#previous.get(connection)
      this.#previous.set(connection, reading)
      return { state: 'ok', ...metricsView(reading, previous) }
    } catch (error) {
      logger.debug('a metrics sample failed', { error: toErrorData(error) })
      return { state: 'unavailable' }
    }
  }
}

export function parseMetricsOutput(text: string): Reading | null {
  // A login script may have printed something before.
  const start = /^os (linux|darwin|bsd)\r?$/m.exec(text)
  if (!start) return null
  // Everything before the `os` line is cut off, so a greeting that happens to contain a line such
  // as `free 10` cannot be taken for a figure.
  const lines = text.slice(start.index).split(/\r?\n/)
  const read = start[1] === 'linux' ? readLinux : start[1] === 'darwin' ? readDarwin : readBsd
  const reading = { ...read(lines), disk: diskOf(lines) }
  // A system that was recognized but gave not one usable figure counts as no reading at all. A
  // single part is enough to keep it.
  return Object.values(reading).some((part) => part !== undefined) ? reading : null
}

/**
 * A load that was measured directly wins over one computed from counters. Parts that are undefined
 * become null, which is how the view marks a missing figure.
 */
export function metricsView({ cpuPercent, cpuCounters, mem, disk }: Reading, previous: Reading | undefined) {
  const since = previous?.cpuCounters && cpuCounters ? busyPercent(previous.cpuCounters, cpuCounters) : null
  return { cpuPercent: cpuPercent ?? since, mem: mem ?? null, disk: disk ?? null }
}

function readLinux(lines: string[]): Reading {
  // The space in the name keeps `cpu0` and its like from matching.
  const ticks = figuresOf(lines, 'cpu ')
  const bytes = (name: string) => figuresOf(lines, `${name}:`)?.map((kib) => kib * 1024)[0]
  const total = bytes('MemTotal')
  // The older kernels' sum treats absent lines as 0. With 100 free and 300 cached of 1000 kB, 600
  // kB are in use.
  const available = bytes('MemAvailable') ?? sum(['MemFree', 'Buffers', 'Cached'].map(bytes))
  return { cpuCounters: ticks && linuxCounters(ticks), mem: total ? usedOf(total - available, total) : undefined }
}

function readDarwin(lines: string[]): Reading {
  const figure = (name: string) => figuresOf(lines, name)?.[0]
  // `ps` adds up the load of all processes in percent of one processor, so the sum can exceed 100
  // and is divided by `ncpu` below: 200 on 8 processors is 25.
  const [cpus, busy, total] = ['ncpu ', 'pscpu ', 'memsize '].map(figure)
  const pageSize = Number(/page size of (\d{1,9}) bytes/.exec(lines.join('\n'))?.[1] ?? DEFAULT_PAGE_SIZE)
  // Counts the pages in use directly, unlike the other readers, which subtract what is free.
  const pages = sum(['Pages active:', 'Pages wired down:', 'Pages occupied by compressor:'].map(figure))
  return {
    cpuPercent: cpus && busy !== undefined ? Math.min(busy / cpus, 100) : undefined,
    mem: total ? usedOf(pages * pageSize, total) : undefined,
  }
}

function readBsd(lines: string[]): Reading {
  const figure = (name: string) => figuresOf(lines, name)?.[0]
  const ticks = figuresOf(lines, 'cp_time ') ?? []
  const total = figure('physmem ')
  // `||` rather than `??`, so that a page size of 0 also falls back to the default. An empty
  // `inactive` line counts as 0 pages.
  const spare = sum(['free ', 'inactive '].map(figure)) * (figure('pagesize ') || DEFAULT_PAGE_SIZE)
  // The idle time is the fifth figure of `cp_time`. Without it there are no counters, since the
  // busy share could not be worked out.
  return {
    cpuCounters: ticks[4] === undefined ? undefined : { total: sum(ticks), idle: ticks[4] },
    mem: total ? usedOf(total - spare, total) : undefined,
  }
}

/** The disk usage, computed as in `df`: without the space reserved for root. */
function diskOf(lines: string[]): Used | undefined {
  // The line after the marker is looked up by position. Fewer than six columns mean that `df`
  // failed or printed something else, and then the disk is left out.
  const columns = lines.includes('df') ? wordsOf(lines[lines.indexOf('df') + 1]) : []
  const [used = 0, available = 0] = columns.slice(2, 4).map((kib) => Number(kib) * 1024)
  const total = used + available
  return columns.length >= 6 && Number.isFinite(total) && total > 0 ? { used, total } : undefined
}

/** The numbers in the first line that begins with this name. Undefined if one of them is not a number. */
function figuresOf(lines: string[], name: string): number[] | undefined {
  const rest = lines.find((line) => line.startsWith(name))?.slice(name.length)
  // The unit is removed first, because `kB` would become NaN and void the whole line. The final
  // dot in the figures of `vm_stat` does no harm: `Number('20.')` is 20.
  const figures = wordsOf(rest?.replace(/kB\s*$/, '')).map(Number)
  // A line with a name but no figures gives an empty array, whereas a missing line gives
  // undefined.
  return rest !== undefined && figures.every(Number.isFinite) ? figures : undefined
}

/**
 * The counters are not read at one instant, so a difference may fall slightly outside the range;
 * `used` is held between 0 and `total`.
 */
function usedOf(used: number, total: number): Used {
  return { used: clamp(used, 0, total), total }
}
