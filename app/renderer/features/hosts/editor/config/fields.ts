import type { HelpId } from '#core-model/help/field-help'
import { FONT_SIZE_MAX, FONT_SIZE_MIN, LINE_HEIGHT_MAX, LINE_HEIGHT_MIN } from '#core-model/appearance/fonts'
import type { ConfigOverrides, InheritableField } from '#core-model/hosts/host-config'
import { KNOCK_DELAY_MAX_MS } from '#core-model/hosts/knock'
import { WAKE_WAIT_MAX_SEC, WAKE_WAIT_MIN_SEC } from '#core-model/hosts/wake'

type KeyOf<Value> = {
  [Key in InheritableField]: NonNullable<ConfigOverrides[Key]> extends Value ? Key : never
}[InheritableField]

/** Fields that have an editor. The two for tmux are set by its own picker, and kept by the editors. */
export type FieldKey = Exclude<InheritableField, 'tmuxAttach' | 'tmuxSession'>
export type SelectKey = 'agentForwarding' | 'themeId' | 'tabColor' | 'charset' | 'termType' | 'backspace'

export type ScalarDescriptor =
  | { kind: 'boolean'; key: FieldKey & KeyOf<boolean> }
  | { kind: 'number'; key: FieldKey & KeyOf<number>; min: number; max: number }
  | { kind: 'select'; key: SelectKey }
  /** When emptied, a "text" inherits again, and a "nullableText" becomes null. */
  | { kind: 'text' | 'nullableText'; key: FieldKey & KeyOf<string> }

export type Descriptor<Kind> = ScalarDescriptor & { kind: Kind }

const flag = (key: Descriptor<'boolean'>['key']) => ({ kind: 'boolean', key }) as const
const select = (key: SelectKey) => ({ kind: 'select', key }) as const
const text = (key: Descriptor<'text'>['key']) => ({ kind: 'text', key }) as const
const nullableText = (key: Descriptor<'text'>['key']) => ({ kind: 'nullableText', key }) as const
const number = (key: Descriptor<'number'>['key'], min: number, max: number) =>
  ({ kind: 'number', key, min, max }) as const

/** The single-value fields of the advanced section, by subgroup and in display order. */
export const SCALAR_FIELDS = {
  startup: [text('startupCommand')],
  network: [nullableText('knockSequence'), number('knockDelayMs', 0, KNOCK_DELAY_MAX_MS)],
  ssh: [
    number('connectTimeoutSec', 1, 300),
    flag('autoReconnect'),
    number('keepaliveIntervalSec', 0, 3600),
    number('keepaliveCountMax', 1, 100),
    select('agentForwarding'),
    flag('legacyAlgorithms'),
    flag('pqc'),
    nullableText('sftpStartPath'),
  ],
  terminal: [
    select('themeId'),
    select('tabColor'),
    text('fontFamily'),
    number('fontSize', FONT_SIZE_MIN, FONT_SIZE_MAX),
    number('lineHeight', LINE_HEIGHT_MIN, LINE_HEIGHT_MAX),
    select('charset'),
    select('termType'),
    select('backspace'),
  ],
  telnet: [number('telnetPort', 1, 65_535)],
  mosh: [flag('moshEnabled'), nullableText('moshServerCommand'), nullableText('moshPortRange')],
  wake: [
    nullableText('wakeMac'),
    nullableText('wakeAddress'),
    number('wakePort', 1, 65_535),
    flag('wakeBeforeConnect'),
    number('wakeWaitSec', WAKE_WAIT_MIN_SEC, WAKE_WAIT_MAX_SEC),
  ],
  misc: [
    flag('shellIntegration'),
    flag('autocomplete'),
    flag('autocompleteHostLookup'),
    flag('smartHighlight'),
    flag('sessionLogging'),
    flag('recordSessions'),
    flag('recordInput'),
    flag('metricsStrip'),
  ],
} satisfies Record<string, ScalarDescriptor[]>

export const ADVANCED_SCALARS: readonly ScalarDescriptor[] = Object.values(SCALAR_FIELDS).flat()

/** The error slots of the advanced section, from top to bottom. */
export const ADVANCED_FIELDS: readonly string[] = [
  'proxyHost',
  'proxyPort',
  'proxyPassword',
  'hostChain',
  'env',
  ...ADVANCED_SCALARS.map(({ key }) => key),
]

export const BASIC_CONFIG_KEYS: readonly string[] = [
  'sshPort',
  'username',
  'password',
  'identityId',
  'keyId',
  'credentialsFromPersonal',
]

/** Fields whose help is not named after their key. */
const HELP_NAMES = {
  sshPort: 'port',
  identityId: 'identity',
  keyId: 'key',
  credentialsFromPersonal: 'personalCredentials',
  startupSnippetId: 'startupSnippet',
  hostChain: 'jumpHosts',
  connectTimeoutSec: 'connectTimeout',
  keepaliveIntervalSec: 'keepaliveInterval',
  themeId: 'theme',
} as const

const isRenamed = (key: FieldKey): key is keyof typeof HELP_NAMES => key in HELP_NAMES

export const helpOf = (key: FieldKey): HelpId => `host.${isRenamed(key) ? HELP_NAMES[key] : key}`

/** Values in pickers for an absent key and for null. They are never saved. */
export const INHERIT = '__inherit__'
export const NONE = '__none__'
