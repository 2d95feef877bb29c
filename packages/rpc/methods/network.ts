/*
 * Declares the params and result schemas of requests about port forwards, discovery scans, probes
 * and wake-on-LAN. Forwards and scans come in pairs: the start method returns an id, fwdId or
 * scanId, which the matching stop method takes.
 */
import { z } from 'zod'
import { Port } from '#core-model/base'
import { Empty, ForwardRule, Id, UInt } from '../types.ts'

/**
 * Limits the length and nothing else: an empty name fails, 255 characters pass. It serves both
 * net.probe and wol.send.
 */
const NetworkName = z.string().min(1).max(255)

/** Port forwards, device discovery, probes and wake-on-LAN. */
export const networkMethods = {
  'fwd.start': {
    params: z.strictObject({ connId: Id, rule: ForwardRule }),
    result: z.strictObject({ fwdId: Id, boundPort: Port }),
  },
  'fwd.stop': { params: z.strictObject({ fwdId: Id }), result: Empty },
  'discovery.start': {
    params: z.strictObject({ timeoutMs: z.int().min(1000).max(60_000).optional() }),
    result: z.strictObject({ scanId: Id }),
  },
  'discovery.stop': { params: z.strictObject({ scanId: Id }), result: Empty },
  'net.probe': {
    params: z.strictObject({ host: NetworkName, port: Port, timeoutMs: z.int().min(100).max(30_000).optional() }),
    result: z.strictObject({
      outcome: z.enum(['open', 'refused', 'timeout', 'unreachable', 'dns']),
      ms: UInt.optional(),
    }),
  },
  'wol.send': {
    params: z.strictObject({
      mac: z.string().min(1).max(64),
      address: NetworkName.optional(),
      port: Port.optional(),
    }),
    result: Empty,
  },
}
