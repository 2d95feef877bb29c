import { z } from 'zod'
import {
  Cancel,
  ConflictAnswer,
  ConflictQuestion,
  HostkeyVerifyParams,
  LoginQuestion,
  PassphraseQuestion,
} from '#core-model/connect/core-questions'
import { isBase64 } from '../base64.ts'
import {
  B64,
  ConflictPolicy,
  DiscoveryDevice,
  ExitInfo,
  Id,
  LeftOut,
  LogLevel,
  OpenMap,
  RpcErrorData,
  Text,
  UInt,
} from '../types.ts'

interface StreamData {
  sid: string
  seq: number
  data: string
}

/** Written by hand for speed, because all terminal output passes through it. */
function isStreamData(value: unknown): value is StreamData {
  if (typeof value !== 'object' || value === null || Object.keys(value).length !== 3) return false
  const { sid, seq, data } = value as Partial<StreamData>
  return typeof sid === 'string' && sid !== '' && Number.isSafeInteger(seq) && seq! >= 1 && isBase64(data)
}

export const clientNotifications = {
  'stream.write': { params: z.strictObject({ sid: Id, data: B64 }) },
  'stream.ack': { params: z.strictObject({ sid: Id, bytes: UInt }) },
  '$/cancel': { params: z.strictObject({ id: z.int() }) },
}

export const coreNotifications = {
  /** The beginning of the lists in a result. The response itself brings the end. */
  '$/part': { params: z.strictObject({ id: z.int(), lists: z.record(Text, z.array(z.unknown())) }) },
  'stream.data': { params: z.custom<StreamData>(isStreamData) },
  'stream.exit': { params: z.strictObject({ sid: Id, info: ExitInfo }) },
  'telnet.echo': { params: z.strictObject({ sid: Id, remoteEcho: z.boolean() }) },
  'conn.state': {
    params: z.strictObject({
      connId: Id,
      state: z.enum(['connecting', 'hop', 'authenticating', 'ready', 'closed']),
      hop: UInt.optional(),
      label: Text.optional(),
      error: RpcErrorData.optional(),
    }),
  },
  'conn.log': { params: z.strictObject({ connId: Id, ts: UInt, level: LogLevel, msg: Text }) },
  /** What a server says during the login, without asking anything. */
  'conn.said': { params: z.strictObject({ connId: Id, hop: UInt, text: Text }) },
  'conn.progress': {
    params: z.strictObject({
      connId: Id,
      ts: UInt,
      hop: UInt,
      label: Text.optional(),
      step: z.enum(['resolve', 'dial', 'transport', 'hostkey', 'hostkey-ok', 'auth', 'auth-failed', 'authenticated']),
      via: z.enum(['direct', 'proxy', 'tunnel']).optional(),
      method: Text.optional(),
      /** The key that is being tried, or "system-agent". */
      keyRef: Text.optional(),
    }),
  },
  'fwd.state': {
    params: z.strictObject({
      fwdId: Id,
      state: z.enum(['active', 'stopped', 'error']),
      /** Of an active forward: why its destination could not be reached. */
      error: RpcErrorData.optional(),
      activeConnections: UInt,
    }),
  },
  'fs.removing': { params: z.strictObject({ workId: Id, removed: UInt }) },
  'xfer.progress': {
    params: z.strictObject({
      xferId: Id,
      bytesDone: UInt,
      totalBytes: UInt,
      filesDone: UInt,
      totalFiles: UInt,
      currentPath: Text,
      rateBps: UInt,
      etaMs: UInt.nullable(),
      paused: z.boolean().optional(),
      /** Paused because a channel was lost. */
      isCutOff: z.boolean().optional(),
      /** Differs from the request once the person has answered for all. */
      conflict: ConflictPolicy.optional(),
      /** When the first attempt began to write, by the clock of the destination. */
      since: z.number().optional(),
      /** Paths behind links, or with new names, at which the transfer writes. */
      elsewhere: z.array(Text).optional(),
    }),
  },
  'xfer.done': {
    params: z.strictObject({
      xferId: Id,
      status: z.enum(['ok', 'cancelled', 'failed']),
      error: RpcErrorData.optional(),
      skipped: UInt,
      leftOut: LeftOut.optional(),
      /** The first files that were rewritten while they were copied: each copy may be a mixture of two versions. */
      mixed: z.array(Text).optional(),
      verified: z.enum(['sha256', 'size']).optional(),
      /** Whether files that the transfer has begun may still be there. */
      hasRemains: z.boolean().optional(),
    }),
  },
  'discovery.found': { params: z.strictObject({ scanId: Id, device: DiscoveryDevice }) },
  'discovery.done': {
    params: z.strictObject({
      scanId: Id,
      reason: z.enum(['timeout', 'stopped', 'error']),
      error: RpcErrorData.optional(),
    }),
  },
  'core.log': { params: z.strictObject({ level: LogLevel, msg: Text, attrs: OpenMap.optional() }) },
  'auth.touch': { params: z.strictObject({ connId: Id, hop: UInt, keyRef: Text }) },
}

/** Requests from the core to the application. */
export const reverseRequests = {
  'hostkey.verify': {
    params: HostkeyVerifyParams,
    /** `isUnexpected` means that it may not be the host, which then gets no password that the person does not type. */
    result: z.strictObject({ accept: z.boolean(), isUnexpected: z.boolean().optional() }),
  },
  'auth.prompt': {
    params: LoginQuestion,
    result: z.union([z.strictObject({ answers: z.array(Text) }), Cancel]),
  },
  'auth.passphrase': {
    params: PassphraseQuestion,
    result: z.union([z.strictObject({ passphrase: Text }), Cancel]),
  },
  'xfer.conflict': { params: ConflictQuestion, result: ConflictAnswer },
}
