import type { HelpId } from '#core-model/help/field-help'
import { FONT_SIZE_MAX, FONT_SIZE_MIN, LINE_HEIGHT_MAX, LINE_HEIGHT_MIN } from '#core-model/appearance/fonts'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { KNOCK_DELAY_MAX_MS } from '#core-model/hosts/knock'
import { SETTINGS } from '#core-model/records/record-fields'
import { WAKE_WAIT_MAX_SEC, WAKE_WAIT_MIN_SEC } from '#core-model/hosts/wake'
import type { TextKey } from '../../../../i18n/keys.ts'

type Settings = typeof SETTINGS
type EditedIn<Place> = {
  [Key in keyof Settings]: Settings[Key]['edited'] extends Place ? Key : never
}[keyof Settings]

export type Section = 'address' | 'sign-in' | AdvancedSection
export type AdvancedSection = 'startup' | 'network' | 'ssh' | 'terminal' | 'telnet' | 'mosh' | 'wake' | 'misc'
/** Fields that have an editor. */
export type FieldKey = EditedIn<Section>
export type SelectKey = 'agentForwarding' | 'themeId' | 'tabColor' | 'charset' | 'termType' | 'backspace'

type KeyOf<Value> = {
  [Key in FieldKey]: NonNullable<ConfigOverrides[Key]> extends Value ? Key : never
}[FieldKey]
type SecretKey = {
  [Key in FieldKey]: Settings[Key]['is']['secret'] extends false ? never : Key
}[FieldKey]

export type ScalarDescriptor =
  | { kind: 'boolean'; key: KeyOf<boolean> }
  | { kind: 'number'; key: KeyOf<number>; min: number; max: number }
  | { kind: 'select'; key: SelectKey }
  | { kind: 'secret'; key: SecretKey }
  /** When emptied, a "text" inherits again, and a "nullableText" becomes null. */
  | { kind: 'text' | 'nullableText'; key: Exclude<KeyOf<string>, SecretKey> }

export type Descriptor<Kind> = ScalarDescriptor & { kind: Kind }

/** The field has a component of its own, which its section asks for. */
const own = { kind: 'own' } as const
const flag = { kind: 'boolean' } as const
const select = { kind: 'select' } as const
const secret = { kind: 'secret' } as const
const text = { kind: 'text' } as const
const nullableText = { kind: 'nullableText' } as const
const number = (min: number, max: number) => ({ kind: 'number', min, max }) as const

/** The control of each field, in display order. The sections are those of the table of settings. */
const CONTROLS = {
  sshPort: number(1, 65_535),
  username: own,
  password: secret,
  identityId: own,
  keyId: own,
  credentialsFromPersonal: own,
  startupSnippetId: own,
  startupCommand: text,
  proxy: own,
  hostChain: own,
  env: own,
  knockSequence: nullableText,
  knockDelayMs: number(0, KNOCK_DELAY_MAX_MS),
  connectTimeoutSec: number(1, 300),
  autoReconnect: flag,
  keepaliveIntervalSec: number(0, 3600),
  keepaliveCountMax: number(1, 100),
  agentForwarding: select,
  legacyAlgorithms: flag,
  pqc: flag,
  sftpStartPath: nullableText,
  themeId: select,
  tabColor: select,
  fontFamily: text,
  fontSize: number(FONT_SIZE_MIN, FONT_SIZE_MAX),
  lineHeight: number(LINE_HEIGHT_MIN, LINE_HEIGHT_MAX),
  charset: select,
  termType: select,
  backspace: select,
  telnetPort: number(1, 65_535),
  moshEnabled: flag,
  moshServerCommand: nullableText,
  moshPortRange: nullableText,
  wakeMac: nullableText,
  wakeAddress: nullableText,
  wakePort: number(1, 65_535),
  wakeBeforeConnect: flag,
  wakeWaitSec: number(WAKE_WAIT_MIN_SEC, WAKE_WAIT_MAX_SEC),
  shellIntegration: flag,
  autocomplete: flag,
  autocompleteHostLookup: flag,
  smartHighlight: flag,
  sessionLogging: flag,
  recordSessions: flag,
  recordInput: flag,
  metricsStrip: flag,
  notify: own,
} satisfies { [Key in FieldKey]: ControlOf<Key> }
type ControlOf<Key> = typeof own | Fitting<ScalarDescriptor, Key>
type Fitting<Control, Key> = Control extends { key: infer Keys }
  ? Key extends Keys
    ? Omit<Control, 'key'>
    : never
  : never

type Controls = typeof CONTROLS
type OwnKey = { [Key in keyof Controls]: Controls[Key] extends typeof own ? Key : never }[keyof Controls]
/** The fields of a section that have a component of their own. */
export type OwnIn<Place extends Section> = OwnKey & EditedIn<Place>

// The compiler has checked above that each control fits its field.
const FIELDS = Object.entries(CONTROLS).map(([key, control]) => ({ key, ...control })) as readonly (
  | ScalarDescriptor
  | { kind: 'own'; key: OwnKey }
)[]

export const fieldsIn = (section: Section) => FIELDS.filter(({ key }) => SETTINGS[key].edited === section)
export const NUMBERS = FIELDS.filter((field) => field.kind === 'number')

/** The error slots of the sections that are always open, from top to bottom. */
export const BASIC_FIELDS: readonly string[] = [...fieldsIn('address'), ...fieldsIn('sign-in')].map(({ key }) => key)
/** Those of the advanced section. */
export const ADVANCED_FIELDS: readonly string[] = FIELDS.flatMap(({ key }) => {
  if (BASIC_FIELDS.includes(key)) return []
  return key === 'proxy' ? ['proxyHost', 'proxyPort', 'proxyUsername', 'proxyPassword'] : key
})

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

/** The compiler asks here for the texts of a new field. */
export const labelOf = (key: FieldKey): TextKey<'hosts'> => `hosts:editor.fields.${key}`
export const helpOf = (key: FieldKey): HelpId => `host.${isRenamed(key) ? HELP_NAMES[key] : key}`

/** Values in pickers for an absent key and for null. They are never saved. */
export const INHERIT = '__inherit__'
export const NONE = '__none__'
