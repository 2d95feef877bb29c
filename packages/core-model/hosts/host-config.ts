import { z } from 'zod'
import { TAB_COLORS } from '../appearance/appearance.ts'
import { Charset, EnvName, HostAddress, Id, Port, TermType } from '../base.ts'
import { boundedRecord } from '../bounded-record.ts'
import { boundedText } from '../text/bounded-text.ts'
import { FONT_SIZE_MAX, FONT_SIZE_MIN, LINE_HEIGHT_MAX, LINE_HEIGHT_MIN } from '../appearance/fonts.ts'
import { AgentForwarding } from '../keys/agents.ts'
import { KNOCK_DELAY_MAX_MS, parseKnockSequence } from './knock.ts'
import { ProxySpec } from './proxy.ts'
import { TMUX_SESSION_NAME_RE } from './tmux.ts'
import { MAC_RE, WAKE_WAIT_MAX_SEC, WAKE_WAIT_MIN_SEC } from './wake.ts'

export const BackspaceMode = z.enum(['del', 'ctrl-h'])
export type BackspaceMode = z.infer<typeof BackspaceMode>

export const TabColor = z.enum(['none', ...TAB_COLORS])
export type TabColor = z.infer<typeof TabColor>

/**
 * The settings that a host or group has itself. A missing field is inherited; null is a value, which ends the
 * inheritance.
 */
export const ConfigOverrides = z
  .object({
    sshPort: Port,
    username: boundedText(256).nullable(),
    password: boundedText(4096).nullable(),
    identityId: Id.nullable(),
    keyId: Id.nullable(),
    credentialsFromPersonal: z.boolean(),
    startupSnippetId: Id.nullable(),
    startupCommand: boundedText(4096).nullable(),
    hostChain: z.array(Id).max(8),
    proxy: ProxySpec.extend({ host: HostAddress }).nullable(),
    env: boundedRecord(1000, EnvName, boundedText(4096)),
    themeId: boundedText(256),
    fontFamily: boundedText(1024),
    fontSize: z.int().min(FONT_SIZE_MIN).max(FONT_SIZE_MAX),
    lineHeight: z.number().min(LINE_HEIGHT_MIN).max(LINE_HEIGHT_MAX),
    charset: Charset,
    keepaliveIntervalSec: z.int().min(0).max(3600),
    keepaliveCountMax: z.int().min(1).max(100),
    agentForwarding: AgentForwarding,
    moshEnabled: z.boolean(),
    moshServerCommand: boundedText(4096).nullable(),
    moshPortRange: z
      .string()
      .regex(/^\d{1,5}(:\d{1,5})?$/)
      .nullable(),
    backspace: BackspaceMode,
    termType: TermType,
    telnetPort: Port,
    legacyAlgorithms: z.boolean(),
    pqc: z.boolean(),
    sftpStartPath: boundedText(4096).nullable(),
    connectTimeoutSec: z.int().min(1).max(300),
    autoReconnect: z.boolean(),
    shellIntegration: z.boolean(),
    autocomplete: z.boolean(),
    autocompleteHostLookup: z.boolean(),
    // Plain text instead of an enum, so that a colour of a newer version hides no host, and is kept.
    tabColor: boundedText(32),
    smartHighlight: z.boolean(),
    sessionLogging: z.boolean(),
    recordSessions: z.boolean(),
    recordInput: z.boolean(),
    metricsStrip: z.boolean(),
    // Plain text instead of an enum, so that triggers of a newer version are kept.
    notify: z.array(boundedText(32)).max(16),
    tmuxAttach: z.boolean(),
    tmuxSession: z.string().regex(TMUX_SESSION_NAME_RE).nullable(),
    wakeMac: z.string().regex(MAC_RE).nullable(),
    wakeAddress: HostAddress.nullable(),
    wakePort: Port,
    wakeBeforeConnect: z.boolean(),
    wakeWaitSec: z.int().min(WAKE_WAIT_MIN_SEC).max(WAKE_WAIT_MAX_SEC),
    knockSequence: z
      .string()
      .max(256)
      .refine((text) => parseKnockSequence(text) !== null, 'Not a knock sequence')
      .nullable(),
    knockDelayMs: z.int().min(0).max(KNOCK_DELAY_MAX_MS),
  })
  .partial()
export type ConfigOverrides = z.infer<typeof ConfigOverrides>

export const INHERITABLE_FIELDS = ConfigOverrides.keyof().options
export type InheritableField = keyof ConfigOverrides

/** Keys that an earlier version stored. They are removed, while unknown keys of newer versions are kept. */
export const RETIRED_CONFIG_KEYS: readonly string[] = ['telnetUsername', 'telnetPassword']
