/*
 * Checks the form validators and the forwarding rule conversions with tables of inputs. Field
 * validators are called by name with texts to accept and texts grouped by the error they must
 * give. Whole forms start from a valid base, and each row changes some fields and lists the errors
 * expected. Errors are compared in a short form, without the namespace of their text key.
 */
import { expect, test } from 'vitest'
import * as fields from './fields.ts'
import * as forms from './forms.ts'
import * as rule from './forward-rule.ts'

/**
 * Keeps what follows the last dot, so "forms:errors.nameRequired" becomes "nameRequired". Text
 * without a dot, such as an already translated message, stays whole, and undefined stays
 * undefined.
 */
const last = (key: string | undefined) => key?.split('.').at(-1)
/**
 * Turns each entry into "field error". The result is an array in key order, so the expectations
 * also fix the order in which a validator lists its fields.
 */
const short = (errors: Record<string, string | undefined>) =>
  Object.entries(errors).map(([field, key]) => `${field} ${last(key)}`)

// Each row holds a function name, the texts it accepts and its refused texts by error. Many texts
// sit right at a limit, such as 65535 and 65536 for ports or 49 and 50 for the baud rate.
test.each([
  ['validateName', ['x'.repeat(256)], { nameRequired: ['', ' '.repeat(300)], nameTooLong: [`${'x'.repeat(256)} `] }],
  ['validateHostAddress', ['web1', '::1'], { addressRequired: [' '], addressInvalid: ['web1 ', 'a b'] }],
  [
    'validatePortText',
    ['22', ' 00022 ', '65535'],
    { portRequired: [''], portRange: ['0', '65536', '+22', '2 2', '000022'] },
  ],
  ['validateBaudText', [' 9600 ', '50', '4000000'], { baudInvalid: ['', '49', '4000001', '96.0'] }],
  [
    'validateEmail',
    [' a@b.c ', 'r&d@example.com', 'müller@bücher.example'],
    { emailRequired: [' '], emailInvalid: ['a@b', 'a@.b', 'a@b.', 'a@b@c.d', 'a b@c.d', 'a<b@c.d', 'a,b@c.d'] },
  ],
  [
    'validateSsoOrganization',
    ['ab', 'a-1'],
    { organizationRequired: [''], organizationInvalid: ['a', '-ab', 'ab-', 'AB', 'a'.repeat(49)] },
  ],
  ['validateNewPassword', [' '.repeat(8)], { passwordRequired: [''], passwordShort: ['1234567'] }],
  ['validateColor', ['', '#ABC', '#aabbccdd', 'rgb(300,0,0)'], { colorInvalid: ['#abcd', 'red', 'rgb(1 2 3 / 50%)'] }],
] as const)('%s', (check, accepted, refused) => {
  // The text is passed as the message too, so a failure within the loop tells which input caused
  // it.
  for (const text of accepted) expect(fields[check](text), text).toBeUndefined()
  for (const [error, texts] of Object.entries<readonly string[]>(refused))
    for (const text of texts) expect(last(fields[check](text)), text).toBe(error)
})

// Errors carry the names of the record's fields, not those of the form: a bad portText is reported
// as "port" and a bad wakeWaitText as "wakeWaitSec".
test.each<[Partial<forms.HostForm>, string[]]>([
  [
    { proxyHost: null, tmuxSession: '', wakeMac: ' aa:bb:cc:dd:ee:ff ', knockSequence: '1 2:udp', knockDelayText: '0' },
    [],
  ],
  [{ username: ' root', portText: '0' }, ['port portRange', 'username usernameInvalid']],
  [{ proxyHost: '', tmuxSession: 'a.b' }, ['proxyHost proxyHostRequired', 'tmuxSession tmuxSessionInvalid']],
  [{ wakeMac: ' ', wakeAddress: 'a b' }, ['wakeMac macInvalid', 'wakeAddress addressInvalid']],
  [{ wakePortText: 'x', wakeWaitText: '4' }, ['wakePort portRange', 'wakeWaitSec wakeWaitRange']],
  [{ knockSequence: '0', knockDelayText: '10001' }, ['knockSequence knockInvalid', 'knockDelayMs knockDelayRange']],
])('the errors of a host form with %j', (change, errors) => {
  // This base is valid by itself, since port and username may be empty. Any error therefore comes
  // from the row's change.
  const form = { label: 'web', address: 'web1', portText: '', username: '', ...change }
  expect(short(forms.validateHostForm(form))).toEqual(errors)
})

/**
 * The spaces around label and destination are deliberate input: validation must tolerate them and
 * saving must remove them.
 */
const draft = { ...rule.emptyRuleDraft('host'), label: ' db ', bindPort: '8080', destHost: ' db ', destPort: '5432' }

// A dynamic rule ignores its destination, so even "a b" with no port gives no error. Bind address
// and bind port, by contrast, are refused when they have surrounding spaces.
test.each<[Partial<rule.RuleDraft>, string[]]>([
  [{ bindAddress: '' }, []],
  [{ kind: 'dynamic', destHost: 'a b', destPort: '' }, []],
  [{ bindAddress: '::1 ', bindPort: ' 8080' }, ['bindAddress addressInvalid', 'bindPort portRange']],
  [{ destHost: ' ', destPort: '' }, ['destHost destRequired', 'destPort portRange']],
  [
    { label: '', destHost: 'a b', hostId: '' },
    ['label ruleNameRequired', 'destHost addressInvalid', 'hostId hostRequired'],
  ],
])('the errors of a rule form with %j', (change, errors) => {
  expect(short(rule.validateRuleForm({ ...draft, ...change }))).toEqual(errors)
})

test('a draft is saved with trimmed texts, a dynamic rule without a destination, and converted back to texts', () => {
  // The blank bind address must come out as the loopback address, and the port texts as numbers.
  const saved = rule.ruleFieldsFromDraft({ ...draft, bindAddress: ' ' })
  expect(saved).toMatchObject({ label: 'db', bindAddress: '127.0.0.1', bindPort: 8080, destHost: 'db', destPort: 5432 })
  const dynamic = rule.ruleFieldsFromDraft({ ...draft, kind: 'dynamic' })
  expect(dynamic).not.toHaveProperty('destHost')
  // The round trip is not exact: the label comes back trimmed and the destination, which a dynamic
  // rule does not save, comes back as empty texts.
  expect(rule.ruleDraftFromRule(dynamic)).toEqual({
    ...draft,
    label: 'db',
    kind: 'dynamic',
    destHost: '',
    destPort: '',
  })
})

test.each([
  ['0.0.0.0', true, 'http://127.0.0.1:8080/'],
  [' ', false, 'http://127.0.0.1:8080/'],
  ['::1', false, 'http://[::1]:8080/'],
  ['192.168.1.2', true, 'http://192.168.1.2:8080/'],
])('the exposure and URL of a forward bound to "%s"', (bindAddress, isExposed, url) => {
  expect(rule.bindExposesNetwork(bindAddress)).toBe(isExposed)
  expect(rule.forwardBrowserUrl({ kind: 'local', bindAddress }, 8080, 'http')).toBe(url)
  // The same address gives no URL for a remote forward.
  expect(rule.forwardBrowserUrl({ kind: 'remote', bindAddress }, 8080, 'http')).toBeUndefined()
})

test('the smaller forms', () => {
  const key = { label: '', hasKeyData: true, encrypted: true, passphrase: '' }
  expect(short(forms.validateKeyImport({ ...key, parseError: 'No key' }))).toEqual([
    'key No key',
    'passphrase passphraseRequired',
  ])
  // Without key data only the missing key is reported. The single space counts as a passphrase, so
  // the encrypted flag adds no second error.
  expect(short(forms.validateKeyImport({ ...key, hasKeyData: false, passphrase: ' ' }))).toEqual(['key keyRequired'])
  expect(short(forms.validateSnippetForm({ name: '', script: 'x'.repeat(65_537) }))).toEqual([
    'name snippetNameRequired',
    'script scriptTooLong',
  ])
  expect(short(forms.validateSerialForm({ deviceId: '', baudText: '9600' }))).toEqual(['device deviceRequired'])
})
