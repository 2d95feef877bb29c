import { z } from 'zod'
import { ProxySpec } from '#core-model/hosts/proxy'
import {
  B64,
  Capability,
  ConnectSpec,
  Empty,
  Endpoint,
  EnvMap,
  Id,
  LogLevel,
  NonEmptyText,
  PROTOCOL_VERSION,
  TermSize,
  Text,
} from '../types.ts'

const Stream = z.strictObject({ sid: Id })

/** The handshake, SSH connections, and terminal streams. */
export const connectionMethods = {
  'core.hello': {
    params: z.strictObject({ protocolVersion: z.literal(PROTOCOL_VERSION), client: Text }),
    result: z.strictObject({
      version: Text,
      protocolVersion: z.literal(PROTOCOL_VERSION),
      capabilities: z.array(Capability),
    }),
  },
  'core.shutdown': { params: Empty, result: Empty },
  'core.setLogLevel': { params: z.strictObject({ level: LogLevel }), result: Empty },

  'conn.open': {
    params: ConnectSpec.extend({
      /**
       * Chosen by the caller, who can then tell from the first event what it is about, and close the connection although
       * the answer never came.
       */
      connId: Id.optional(),
    }),
    result: z.strictObject({
      connId: Id,
      serverVersion: Text,
      hops: z.array(
        z.strictObject({
          label: Text,
          hostKeyFingerprint: Text,
          auth: Text.optional(),
          /** The login succeeded with the password in the request. */
          savedPassword: z.boolean().optional(),
        }),
      ),
      negotiated: z.strictObject({ kex: Text, cipher: Text, mac: Text, hostKey: Text }),
    }),
  },
  'conn.close': { params: z.strictObject({ connId: Id, force: z.boolean().optional() }), result: Empty },
  /** Breaks the connections from addresses that this computer has exchanged for others. */
  'conn.check': { params: Empty, result: Empty },
  'conn.probe': { params: z.strictObject({ connId: Id }), result: z.strictObject({ secondChannel: z.boolean() }) },
  'exec.run': {
    params: z.strictObject({
      connId: Id,
      command: Text,
      stdin: B64.optional(),
      /**
       * What the command prints, once, when it takes its input: before that, the host's startup files may read it. This is no
       * part of the output.
       */
      readyMark: Text.optional(),
      timeoutMs: z.int().min(1).optional(),
      maxOutputBytes: z.int().min(1).optional(),
      /** Of output that is longer, keep the end instead of the beginning. */
      keepEnd: z.boolean().optional(),
      /** Chosen by the caller, for "exec.stop". */
      execId: Id.optional(),
    }),
    result: z.strictObject({
      stdout: B64,
      stderr: B64,
      exitCode: z.int().nullable(),
      signal: Text.optional(),
      truncated: z.boolean(),
      /** False if the command has ended without its mark, and so without its input. */
      isReady: z.boolean(),
    }),
  },
  /**
   * Asks a running command to end, and then forces it to. `stopped` is false if it goes on regardless, as commands of
   * another user do; "exec.run" then keeps waiting for its end.
   */
  'exec.stop': { params: z.strictObject({ execId: Id }), result: z.strictObject({ stopped: z.boolean() }) },

  'shell.open': {
    params: z.strictObject({
      connId: Id,
      termType: Text,
      ...TermSize,
      env: EnvMap.optional(),
      charsetHint: Text.optional(),
    }),
    result: Stream,
  },
  'pty.open': {
    params: z.strictObject({
      shell: Text.optional(),
      args: z.array(Text).optional(),
      cwd: Text.optional(),
      env: EnvMap.optional(),
      ...TermSize,
      termType: Text,
      /** Start the shell only if "pty.shells" lists it. */
      detectedOnly: z.boolean().optional(),
    }),
    result: Stream.extend({ pid: z.int() }),
  },
  'telnet.open': {
    params: z.strictObject({
      endpoint: Endpoint,
      proxy: ProxySpec.optional(),
      termType: Text,
      ...TermSize,
      connectTimeoutMs: z.int().min(1).optional(),
      /** Chosen by the caller, for "stream.close" if the answer never came. */
      sid: Id.optional(),
    }),
    result: Stream,
  },
  'serial.open': {
    params: z.strictObject({
      path: NonEmptyText,
      baud: z.int().min(50).max(4_000_000),
      dataBits: z.literal([5, 6, 7, 8]),
      stopBits: z.enum(['1', '1.5', '2']),
      parity: z.enum(['none', 'even', 'odd', 'mark', 'space']),
      flow: z.enum(['none', 'rtscts', 'xonxoff']),
    }),
    result: Stream,
  },
  'mosh.open': {
    params: z.strictObject({
      connId: Id,
      serverCommand: Text.optional(),
      /** A single port, or two separated by a colon. */
      portRange: Text.optional(),
      lang: Text.optional(),
      ...TermSize,
      clientPath: Text.optional(),
      predict: z.enum(['adaptive', 'always', 'never']).optional(),
    }),
    result: Stream,
  },
  'stream.resize': { params: z.strictObject({ sid: Id, ...TermSize }), result: Empty },
  'stream.close': { params: Stream, result: Empty },
  'pty.shells': {
    params: Empty,
    result: z.strictObject({
      shells: z.array(
        z.strictObject({ id: Text, name: Text, path: Text, args: z.array(Text), isDefault: z.boolean() }),
      ),
    }),
  },
  'serial.list': {
    params: Empty,
    result: z.strictObject({
      ports: z.array(
        z.strictObject({
          path: Text,
          name: Text.optional(),
          vid: Text.optional(),
          pid: Text.optional(),
          serialNumber: Text.optional(),
        }),
      ),
    }),
  },
  'mosh.detect': {
    params: z.strictObject({ clientPath: Text.optional() }),
    result: z.strictObject({ available: z.boolean(), path: Text.optional(), version: Text.optional() }),
  },
}
