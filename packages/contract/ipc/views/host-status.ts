import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { UInt } from '../conventions.ts'

const Amount = z.number().min(0)
const Percent = Amount.max(100)

/** The status that a host reports. Missing values are null. */
export const HostStatus = z.object({
  at: UInt,
  uptimeSec: UInt.nullable(),
  load: z.tuple([Amount, Amount, Amount]).nullable(),
  cpus: UInt.nullable(),
  cpuPercent: Percent.nullable(),
  memory: z.object({ totalBytes: Amount, availableBytes: Amount }).nullable(),
  disks: z
    .array(z.object({ mount: boundedText(4096), sizeBytes: Amount, usedBytes: Amount, availableBytes: Amount }))
    .max(256),
  moreDisks: UInt,
  failedUnits: z.array(boundedText(256)).max(64).nullable(),
  moreFailed: UInt,
  truncated: z.boolean(),
})
export type HostStatus = z.infer<typeof HostStatus>

export const HostStatusCard = z.discriminatedUnion('state', [
  z.object({ state: z.literal('ok'), status: HostStatus }),
  /** There was no open connection, and none should be opened. */
  z.object({ state: z.literal('not-connected') }),
  z.object({ state: z.literal('unsupported'), kernel: boundedText(64).nullable() }),
])
export type HostStatusCard = z.infer<typeof HostStatusCard>

const Used = z.object({ used: z.number(), total: z.number() })
/** One sample for the metrics above a terminal. */
export const MetricsSample = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('ok'),
    cpuPercent: z.number().nullable(),
    mem: Used.nullable(),
    disk: Used.nullable(),
  }),
  /**
   * "off": metrics are turned off for the host. "unsupported": its system is not supported. "unavailable": it is not
   * connected.
   */
  z.object({ state: z.enum(['off', 'unsupported', 'unavailable']) }),
])
export type MetricsSample = z.infer<typeof MetricsSample>

/** Hosts that are reached through a jump host, a proxy or port knocking are not probed. */
export const Reachability = z.discriminatedUnion('state', [
  z.object({ state: z.literal('up'), ms: UInt }),
  z.object({ state: z.literal('down'), outcome: z.enum(['refused', 'timeout', 'unreachable', 'dns']) }),
  z.object({ state: z.literal('unknown'), why: z.enum(['jump', 'proxy', 'knock']) }),
])
export type Reachability = z.infer<typeof Reachability>
