import type { HostStatus, HostStatusCard } from '#contract/ipc/views/host-status'
import { cutText } from '#core-model/text/cut-text'
import { withoutUnsafeChars } from '#core-model/text/unsafe-text'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import { busyPercent, type CpuCounters, linuxCounters, sum } from './cpu.ts'
import { bannerHint } from './os-probes.ts'
import { clamp, splitSections, wordsOf } from './sections.ts'

/**
 * Has to leave ample room beyond the script's own `sleep 1`.
 */
const HOST_STATUS_TIMEOUT_MS = 8000
const HOST_STATUS_MAX_BYTES = 64 * 1024
const HOST_STATUS_MAX_UNITS = 50
const HOST_STATUS_MAX_DISKS = 256
const MAX_MOUNT = 4096
const MAX_UNIT = 256

const HOST_STATUS_SCRIPT = `export LC_ALL=C
echo; echo @kernel; uname -s 2>/dev/null
[ "$(uname -s 2>/dev/null)" = Linux ] || exit 0
echo @uptime; cat /proc/uptime 2>/dev/null
echo @loadavg; cat /proc/loadavg 2>/dev/null
echo @cpus; nproc 2>/dev/null || grep -c "^processor" /proc/cpuinfo 2>/dev/null
echo @stat1; head -n 1 /proc/stat 2>/dev/null
sleep 1
echo @stat2; head -n 1 /proc/stat 2>/dev/null
echo @meminfo; grep -E "^(MemTotal|MemFree|MemAvailable|Buffers|Cached|SReclaimable|Shmem):" /proc/meminfo 2>/dev/null
echo @df; df -P -k 2>/dev/null
if [ -d /run/systemd/system ] && command -v systemctl >/dev/null 2>&1; then echo @failed; systemctl list-units --state=failed --no-legend --plain --no-pager 2>/dev/null; else echo @nosystemd; fi
true`

const PSEUDO_FS = new Set(
  wordsOf(`tmpfs devtmpfs udev none overlay overlayfs shm squashfs proc sysfs cgroup cgroup2 devpts efivarfs securityfs
    pstore bpf tracefs debugfs nsfs autofs fusectl configfs ramfs rootfs mqueue hugetlbfs binfmt_misc`),
)
/**
 * The name must end at a slash or at the end of the text, so `/run/lock` is skipped but
 * `/runs/data` is kept.
 */
const PSEUDO_MOUNT = /^\/(?:proc|sys|dev|run|snap)(?:\/|$)/
/**
 * The mount point comes last and takes the rest of the line, because it may contain spaces. The
 * heading of `df` does not match, as it has words where digits are required.
 */
const DF_LINE = /^(\S+)\s+(\d+)\s+(\d+)\s+(\d+)\s+\d+%\s+(\/.*)$/s
const UNIT = /^[\w@.:\\-]+\.(?:service|socket|mount|timer|target|path|swap|scope|slice|device|automount)$/

function hostStatusSupported(serverVersion: string): boolean {
  return bannerHint(serverVersion).probe === 'posix'
}

/** Takes a second, because it measures the processor load between two readings. */
export async function readHostStatus(
  pool: ConnectionPool,
  connection: PoolConnection,
  clock: () => number,
  signal?: AbortSignal,
): Promise<HostStatusCard> {
  // Decided from the banner alone, so no command is sent to such a host.
  if (!hostStatusSupported(connection.result.serverVersion)) return { state: 'unsupported', kernel: null }
  const { stdout, truncated } = await pool.exec(
    connection,
    {
      command: 'sh',
      stdin: HOST_STATUS_SCRIPT,
      timeoutMs: HOST_STATUS_TIMEOUT_MS,
      maxOutputBytes: HOST_STATUS_MAX_BYTES,
    },
    signal,
  )
  // The clock is read after the command has ended, so `at` is the time of the answer and not of
  // the request.
  return parseHostStatus(stdout, { at: clock(), truncated })
}

export function parseHostStatus(text: string, stamp: Pick<HostStatus, 'at' | 'truncated'>): HostStatusCard {
  const sections = new Map(splitSections(text, /^@[a-z0-9]+$/))
  const lines = (name: string) => (sections.get(name) ?? []).map((line) => line.trim()).filter(Boolean)
  const kernel = withoutUnsafeChars(lines('kernel')[0] ?? '').trim()
  // A name longer than 64 characters is no more use than an empty one, and both are reported as
  // null.
  if (kernel !== 'Linux') return { state: 'unsupported', kernel: kernel && kernel.length <= 64 ? kernel : null }

  const [uptime] = amountsOf(lines('uptime')[0])
  const [one, five, fifteen] = amountsOf(lines('loadavg')[0])
  const [cpus] = amountsOf(lines('cpus')[0])
  const [before, after] = [countersOf(lines('stat1')[0]), countersOf(lines('stat2')[0])]
  // Busy ticks must not fall between the readings. If they go from 200 to 150, the counters do not
  // belong together, and null is more honest than the 0 that clamping would give.
  const isRising = before && after && after.total - after.idle >= before.total - before.idle
  const busy = isRising ? busyPercent(before, after) : null
  const disks = disksOf(lines('df'))
  // The status sign is removed only if white space follows it, so `x foo.service` loses its `x`
  // but `xrdp.service` keeps it. Words that do not have the form of a unit name are dropped before
  // counting, and so do not add to `moreFailed`.
  const units = lines('failed')
    .map((line) => wordsOf(line.replace(/^[●*x×]\s+/, ''))[0] ?? '')
    .filter((name) => name.length <= MAX_UNIT && UNIT.test(name))
  // A load needs all three averages. A `cpuPercent` of 0 passes through `&&` as 0 and null as
  // null, so an idle host is not mistaken for an unknown one.
  const status: HostStatus = {
    ...stamp,
    uptimeSec: uptime === undefined ? null : Math.floor(uptime),
    load: one === undefined || five === undefined || fifteen === undefined ? null : [one, five, fifteen],
    cpus: cpus && Number.isInteger(cpus) && cpus <= 65_536 ? cpus : null,
    cpuPercent: busy && Math.round(busy * 10) / 10,
    memory: memoryOf(lines('meminfo')),
    disks: disks.slice(0, HOST_STATUS_MAX_DISKS),
    moreDisks: Math.max(disks.length - HOST_STATUS_MAX_DISKS, 0),
    failedUnits: sections.has('failed') ? units.slice(0, HOST_STATUS_MAX_UNITS) : null,
    moreFailed: Math.max(units.length - HOST_STATUS_MAX_UNITS, 0),
  }
  return { state: 'ok', status }
}

/** Undefined for a word that is not an amount. */
function amountsOf(line: string | undefined): (number | undefined)[] {
  // Unreadable words keep their place as undefined instead of being filtered out. Otherwise `1 -1
  // 1` would shift, and a later figure would be taken for an earlier one.
  return wordsOf(line).map((word) =>
    /^\d+(?:\.\d+)?$/.test(word) && Number(word) <= Number.MAX_SAFE_INTEGER ? Number(word) : undefined,
  )
}

function countersOf(line = ''): CpuCounters | undefined {
  // Skips the label and takes at most eight figures, which leaves out the guest times.
  const ticks = amountsOf(line).slice(1, 9)
  // White space after `cpu` rules out the line of a single processor such as `cpu0`. Four figures
  // are the least that reach the idle time.
  const isWhole = /^cpu\s/.test(line) && ticks.length >= 4
  return isWhole && ticks.every((tick) => tick !== undefined) ? linuxCounters(ticks) : undefined
}

function memoryOf(lines: string[]): HostStatus['memory'] {
  const bytes = (name: string): number | undefined => {
    const kib = lines.map((line) => /^(\w+):\s+(\d+)\s*kB$/.exec(line)).find((match) => match?.[1] === name)?.[2]
    return kib === undefined ? undefined : Number(kib) * 1024
  }
  const totalBytes = bytes('MemTotal')
  // Kernels before 3.14 do not report the available memory.
  const reckoned = sum(['MemFree', 'Buffers', 'Cached', 'SReclaimable'].map(bytes)) - (bytes('Shmem') ?? 0)
  // Without `MemFree` the sum would rest on partial figures, so it is replaced by NaN, which leads
  // to null below. Missing buffers or caches merely count as 0.
  const available = bytes('MemAvailable') ?? (bytes('MemFree') === undefined ? NaN : reckoned)
  if (!totalBytes || !Number.isSafeInteger(totalBytes) || Number.isNaN(available)) return null
  return { totalBytes, availableBytes: clamp(available, 0, totalBytes) }
}

/**
 * Keeps the first line for each mount point, in the order of `df`.
 */
function disksOf(lines: string[]): HostStatus['disks'] {
  const disks = new Map<string, HostStatus['disks'][number]>()
  for (const line of lines) {
    const [, fileSystem, size, used, available, place = ''] = DF_LINE.exec(line) ?? []
    // Cleaned and shortened before the comparison with earlier mounts, so that two disks never
    // appear under the same displayed name.
    const mount = cutText(withoutUnsafeChars(place), MAX_MOUNT)
    if (!fileSystem || PSEUDO_FS.has(fileSystem) || PSEUDO_MOUNT.test(mount) || disks.has(mount)) continue
    const figures = {
      sizeBytes: Number(size) * 1024,
      usedBytes: Number(used) * 1024,
      availableBytes: Number(available) * 1024,
    }
    // Checked after the conversion to bytes, because a count of blocks may still be a safe integer
    // when 1024 times that count is not.
    if (figures.sizeBytes > 0 && Object.values(figures).every(Number.isSafeInteger))
      disks.set(mount, { mount, ...figures })
  }
  return [...disks.values()]
}
