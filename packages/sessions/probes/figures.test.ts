/*
 * Feeds hand-written command output to the parsers behind the host status card and the terminal
 * metrics, and compares whole results. No host or connection is involved, since both parsers take
 * plain text. The figures are small enough to check by hand, and the noise around them, such as a
 * greeting or a `\r`, stands for what a login shell may add.
 */
import { expect, test } from 'vitest'
import { HostStatusCard } from '#contract/ipc/views/host-status'
import { parseHostStatus } from './host-status.ts'
import { metricsView, parseMetricsOutput } from './metrics.ts'

const KIB = 1024
/**
 * Passing the result through the contract's own `parse` makes a test fail as well when the parser
 * returns a shape that the contract does not accept.
 */
const card = (text: string) => HostStatusCard.parse(parseHostStatus(text, { at: 1, truncated: false }))
const DF = 'df\n/dev/root 1000 300 600 34% /'
/**
 * The total is 300 used plus 600 available, not the size of 1000 in the first column.
 */
const DISK = { used: 300 * KIB, total: 900 * KIB }

test('the full status of an old Linux system is read', () => {
  const units = Array.from({ length: 60 }, (_, index) => `● job@${index}.service loaded failed failed A job`)
  const text = `Welcome\n@kernel\nLinux\n@uptime\n350.75 12.0\n@loadavg\n0.50 1.25 2.00 1/200 31\n@cpus\n4
@stat1\ncpu  100 0 100 700 100 0 0 0 50 0\n@stat2\ncpu  150 0 150 850 150 0 0 0 90 0
@meminfo\nMemTotal:  1000 kB\nMemFree: 100 kB\nCached: 300 kB\nSReclaimable: 50 kB\nShmem: 20 kB
@df\nFilesystem 1024-blocks Used Available Capacity Mounted on
overlay 10 5 5 50% /\n/dev/loop0 10 10 0 100% /snap/core/1\n/dev/sdb 0 0 0 0% /empty
/dev/sda 10 4 5 45% /runs/my \x1bdisk\n/dev/sdc 20 4 5 45% /runs/my disk\nhuge 9007199254740991 1 1 1% /huge
@failed\nxrdp.service loaded failed\n$(reboot).service\n${units.join('\n')}`
  // Between the readings the total grows from 1000 to 1300 ticks and the idle part from 800 to
  // 1000, so 100 of 300 ticks were busy: 33.3. Memory is 100 + 300 + 50 - 20 = 430 KiB. Of the
  // disks, `/dev/sdc` is dropped because its mount equals that of `/dev/sda` once the escape
  // character is gone. One name plus 60 jobs makes 61 failed units: 50 are listed and 11 counted.
  expect(card(text)).toEqual({
    state: 'ok',
    status: {
      at: 1,
      uptimeSec: 350,
      load: [0.5, 1.25, 2],
      cpus: 4,
      cpuPercent: 33.3,
      memory: { totalBytes: 1000 * KIB, availableBytes: 430 * KIB },
      disks: [{ mount: '/runs/my disk', sizeBytes: 10 * KIB, usedBytes: 4 * KIB, availableBytes: 5 * KIB }],
      moreDisks: 0,
      failedUnits: ['xrdp.service', ...Array.from({ length: 49 }, (_, index) => `job@${index}.service`)],
      moreFailed: 11,
      truncated: false,
    },
  })
})

test('a value that cannot be read is null, and other systems are reported by name', () => {
  const text = `@kernel\nLinux\n@uptime\n${'9'.repeat(400)}\n@loadavg\n1 -1 1\n@stat1\ncpu 1 1 1 1\n@stat2\ncpu 1 1 1 1`
  const nothing = { uptimeSec: null, load: null, cpus: null, cpuPercent: null, memory: null, failedUnits: null }
  // The 400 nines exceed the safe integers, one negative load voids all three, and two equal
  // processor readings leave no elapsed time to divide by.
  expect(card(text)).toMatchObject({ status: nothing })
  expect(card('@kernel\r\nFreeBSD\r\n')).toEqual({ state: 'unsupported', kernel: 'FreeBSD' })
})

test.each([
  [
    'Linux',
    'os linux\ncpu  100 0 100 700 100',
    `Welcome\nos linux\ncpu  150 0 100 800 150\nMemTotal: 1000 kB\nMemFree: 100 kB\nCached: 300 kB\n${DF}`,
    { used: 600 * KIB, total: 1000 * KIB },
  ],
  [
    'BSD',
    'os bsd\ncp_time 10 0 10 0 80',
    `os bsd\ncp_time 30 0 15 0 155\nphysmem 409600\npagesize 4096\nfree 10\ninactive \n${DF}`,
    { used: 368_640, total: 409_600 },
  ],
  [
    'macOS',
    'os unknown',
    `os darwin\nncpu 8\nmemsize 1638400\nMach Virtual Memory Statistics: (page size of 16384 bytes)
Pages active:      20.\nPages wired down:  10.\nPages occupied by compressor: 5.\npscpu 200.0\n${DF}`,
    { used: 35 * 16_384, total: 1_638_400 },
  ],
])('the metrics of %s', (_, before, now, mem) => {
  // Each row gives 25 percent: 50 of 200 ticks on Linux, 25 of 100 on BSD, and 200 percent spread
  // over 8 processors on macOS, which needs no earlier reading.
  const view = metricsView(parseMetricsOutput(now)!, parseMetricsOutput(before) ?? undefined)
  expect(view).toEqual({ cpuPercent: 25, mem, disk: DISK })
})

test('an unknown system has no metrics, even if `df` works', () => {
  expect(parseMetricsOutput(`os unknown\n${DF}`)).toBeNull()
})
