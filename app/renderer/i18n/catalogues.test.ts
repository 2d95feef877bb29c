/*
 * Reads the English JSON catalogues and the text tables of core-model into one map, `needs`, from
 * each key to the parameters that a caller has to pass. The map is filled while the module loads,
 * before the tests run. The first group checks the form of the catalogue texts and that model
 * values have a text. The second finds the text requests in source files and passes them to
 * `problemsOf`, which looks up the matching keys and compares their parameters with the values
 * given. Problems are plain strings, so an empty list means success.
 */
import { globSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { AiTestView } from '#contract/ipc/views/ai'
import { FleetRunView, PullView, PushView } from '#contract/ipc/views/fleet'
import { DiscoveryState } from '#contract/ipc/views/network'
import { ProfileFailureView } from '#contract/ipc/views/profiles'
import { SshConfigLinkNote } from '#contract/ipc/views/ssh-config'
import { XferStatus } from '#contract/ipc/views/transfers'
import { CONNECT_TEXT } from '#core-model/connect/connect-text'
import { ERROR_TEXT } from '#core-model/error-text'
import { VaultKind, VaultPermission } from '#core-model/records/entities'
import { ACCESS_END_CHOICES, SHARE_INVITE_CHOICES } from '#core-model/expiry'
import { ForwardKind, PortForwardRecord } from '#core-model/records/forwards'
import { ConnectionProtocol } from '#core-model/records/history'
import { TabColor } from '#core-model/hosts/host-config'
import { MACRO_TEXT } from '#core-model/snippets/macro-text'
import { NOTIFICATION_GROUPS, NOTIFICATION_SEVERITIES } from '#core-model/notifications/notification-kinds'
import { NOTIFICATION_ACTIONS, NOTIFY_TRIGGERS } from '#core-model/notifications/notifications'
import { NOTIFY_TEXT } from '#core-model/notifications/notify-text'
import { CATALOGUE_1_ROWS, PolicyEnforcement, PolicyMode, PolicyScopeKind } from '#core-model/policy/policy-catalogue'
import { TEAM_HOST_FIELDS } from '#core-model/connect/prompts'
import { SECRET_KINDS } from '#core-model/ai/secret-patterns'
import { RecordingReason } from '#core-model/terminal/session-recording'
import { SMART_HIGHLIGHT_SETS } from '#core-model/settings/settings-records'
import { ACTION_IDS } from '#core-model/settings/shortcuts'
import { SNAPSHOT_REASONS } from '#core-model/records/snapshot-records'
import { ComplianceStatus, REPORT_COLUMNS, REPORT_IDS, ReportSource } from '#core-model/account/team-reports'
import { APP_THEME_IDS } from '#core-model/appearance/theme-ids'
import { SIGNING_PERMS, VIEW_PERMS } from '#core-model/account/team-permissions'
import { textRequests, type TextRequest } from '../../../test/window/text-requests.ts'

const ROOT = join(import.meta.dirname, '../../..')
/**
 * Only these two endings count as plural forms; a key with another ending is taken as it stands.
 */
const PLURAL_SUFFIX = /_(one|other)$/
/**
 * The global flag is required: `matchAll` throws without it, and `replace` would remove just the
 * first placeholder.
 */
const PLACEHOLDER = /\{\{([A-Za-z\d]+)\}\}/g

/** Explains the syntax of a snippet's variables, so its braces are literal. */
const SNIPPET_SYNTAX_HINT = 'snippets:form.scriptHint'

// menu.json is in the same folder, but is used by the main process only.
const leaves = globSync(join(import.meta.dirname, 'en/*.json'))
  .filter((file) => basename(file) !== 'menu.json')
  .flatMap((file) => leavesOf(JSON.parse(readFileSync(file, 'utf8')), `${basename(file, '.json')}:`))

/**
 * Kept apart from `leaves`, because the tests of form below cover the JSON files only. Lookups see
 * both.
 */
const modelLeaves = Object.entries({
  connect: CONNECT_TEXT,
  errors: ERROR_TEXT,
  macro: MACRO_TEXT,
  notify: NOTIFY_TEXT,
}).flatMap(([namespace, texts]) => leavesOf(texts, `${namespace}:`))

/** The parameters that a caller has to pass, by key. A plural pair is one key that needs a count. */
const needs = new Map<string, string[]>()
for (const [path, text] of [...leaves, ...modelLeaves]) {
  // "deleted_one" and "deleted_other" both become "deleted", the key that code asks for.
  const key = path.replace(PLURAL_SUFFIX, '')
  const shown = key === SNIPPET_SYNTAX_HINT ? [] : Array.from(text.matchAll(PLACEHOLDER), ([, name = '']) => name)
  // Merges with what the other plural form has already added, so a name used in just one form is
  // still needed. If a suffix was cut off, `count` is needed too, even when no text shows it,
  // because it selects the form.
  needs.set(key, [...new Set([...(needs.get(key) ?? []), ...shown, ...(key === path ? [] : ['count'])])])
}
/**
 * Lets `problemsOf` tell a key such as "forms:errors.nope" from an ordinary string that contains a
 * colon.
 */
const namespaces = new Set(needs.keys().map((key) => key.slice(0, key.indexOf(':'))))

describe('the English catalogues', () => {
  test('hold a text under every key, and braces only around placeholders', () => {
    // Valid placeholders are removed first, so a brace that remains is a mistake. A value that is
    // no string arrives here as an empty text and fails as well.
    const malformed = leaves.filter(
      ([path, text]) =>
        text.trim() === '' || (path !== SNIPPET_SYNTAX_HINT && /[{}]|\$t\(/.test(text.replace(PLACEHOLDER, ''))),
    )
    expect(malformed).toEqual([])
  })

  test('have both forms of every plural, and no single text beside them', () => {
    const paths = new Set(leaves.map(([path]) => path))
    // For "x_one" to pass, "x_other" must exist and plain "x" must not.
    const broken = [...paths].filter((path) => {
      const key = path.replace(PLURAL_SUFFIX, '')
      return key !== path && (paths.has(key) || !paths.has(`${key}_one`) || !paths.has(`${key}_other`))
    })
    expect(broken).toEqual([])
  })

  // Each value is appended to its prefix as it is, so the prefix has to end with its own
  // separator, a dot or an underscore. A value added to one of these lists fails here until it has
  // a text.
  test.each<[prefix: string, values: readonly string[]]>([
    ['account:teams.accessEnd.', ACCESS_END_CHOICES],
    ['account:vaults.kind.', VaultKind.options],
    ['account:vaults.permission.', VaultPermission.options],
    ['common:tabColor.names.', TabColor.options],
    ['forwarding:autoStart.', PortForwardRecord.shape.autoStart.options],
    ['forwarding:kind.', ForwardKind.options],
    ['forwarding:kindDescription.', ForwardKind.options],
    ['forwarding:mapping.', ForwardKind.options],
    ['forwarding:approve.what.', ForwardKind.options],
    ['hosts:discover.state.', DiscoveryState.shape.state.options],
    ['hosts:editor.notify.', NOTIFY_TRIGGERS],
    ['hosts:editor.tabColor.', TabColor.options],
    ['hosts:pull.zip.', PullView.shape.zip.options],
    ['hosts:push.status.', PushView.shape.hosts.element.shape.status.options],
    ['hosts:sshConfig.reason.', SshConfigLinkNote.shape.reason.options],
    // Dismissing has its own button.
    ['notifications:actions.', NOTIFICATION_ACTIONS.filter((action) => action !== 'dismiss')],
    ['notifications:groups.', NOTIFICATION_GROUPS],
    ['notifications:notify.', NOTIFY_TRIGGERS],
    ['notifications:severity.', NOTIFICATION_SEVERITIES],
    ['profile:reason.', ProfileFailureView.shape.reason.options],
    ['prompts:teamHostChanged.fields.', TEAM_HOST_FIELDS],
    ['recordings:badge.', RecordingReason.options],
    ['sessions:protocol.', ConnectionProtocol.options],
    ['settings:ai.test.status.', AiTestView.shape.status.options],
    ['settings:appearance.appThemeName_', APP_THEME_IDS],
    ['settings:backups.reason.', SNAPSHOT_REASONS],
    ['settings:terminal.smartSets.', SMART_HIGHLIGHT_SETS],
    ['sftp:transfers.status.', XferStatus.options],
    ['snippets:fleetRun.status.', FleetRunView.shape.hosts.element.shape.status.options],
    ['teamPolicy:editor.class.', PolicyEnforcement.options],
    ['teamPolicy:editor.modes.', PolicyMode.options],
    ['teamPolicy:enforcement.', PolicyEnforcement.options],
    ['teamPolicy:keys.', CATALOGUE_1_ROWS.map(({ key }) => key)],
    ['teamPolicy:perms.', [...SIGNING_PERMS, ...VIEW_PERMS]],
    ['teamPolicy:reports.', REPORT_IDS.flatMap((id) => REPORT_COLUMNS[id].map(({ key }) => `${id}.${key}`))],
    ['teamPolicy:reports.source.', ReportSource.options],
    ['teamPolicy:reports.status.', ComplianceStatus.options],
    ['teamPolicy:reports.titles.', REPORT_IDS],
    ['teamPolicy:scope.', PolicyScopeKind.options],
    [
      'teamPolicy:values.',
      CATALOGUE_1_ROWS.flatMap(({ key, values }) =>
        values.kind === 'choice' ? values.values.map((value) => `${key}.${value}`) : [],
      ),
    ],
    ['terminal:actions.', ACTION_IDS],
    ['terminal:ai.preview.kind.', SECRET_KINDS],
    ['terminal:share.lasts.', SHARE_INVITE_CHOICES],
  ])('have a text under %s for every value of the model', (prefix, values) => {
    expect(values.filter((value) => !needs.has(prefix + value))).toEqual([])
  })
})

describe('the texts that the code asks for', () => {
  test('exist, and get their values', () => {
    // The paths found are relative to ROOT, so they are joined to it again for reading. Tests are
    // left out, as they contain made-up keys like those below.
    const sources = globSync('{app/renderer,packages/core-model}/**/*.{ts,tsx}', {
      cwd: ROOT,
      exclude: ['**/*.test.*'],
    })
    // Without this, a pattern that matches no file would let the test pass with nothing checked.
    expect(sources).not.toEqual([])
    const problems = sources.flatMap((file) =>
      problemsIn(file, readFileSync(join(ROOT, file), 'utf8')).map((problem) => `${file}: ${problem}`),
    )
    expect(problems).toEqual([])
  })

  // Each row is a piece of source and the problems expected from it. The rows rely on real
  // catalogue keys, so renaming one of those can break them. A `t` of unknown origin is looked up
  // in every namespace, shown as `*`.
  test.each([
    [`const { t } = useTranslation('lock'); t('title'); t('common:actions.ok'); t('backoff', { seconds })`, []],
    [`const { t } = useTranslation(); <b>{t('title')}</b>`, ['no text for common:title']],
    [`const { t: say } = useTranslation('lock'); say(open ? 'unlock' : 'relock')`, ['no text for lock:relock']],
    [
      `function A() { const { t } = useTranslation('lock'); return () => t('wizard.next') }
       function B() { const { t } = useTranslation('forms'); return t('wizard.next') }`,
      ['no text for lock:wizard.next'],
    ],
    [`const label = (t) => t('wizard.next') + t('wizard.last')`, ['no text for *:wizard.last']],
    [`i18next.t('clipboard')`, ['no text for common:clipboard']],
    [`const error = 'forms:errors.nope', id = 'terminal:open'`, ['no text for forms:errors.nope']],
    ['t(`common:nav.${id}`); t(`common:navigation.${id}`)', ['no text for common:navigation.*']],
    [`t('lock:backoff', { secs }); t('lock:backoff', { ...values })`, ['lock:backoff needs seconds']],
    [`t('logs:toast.deleted')`, ['logs:toast.deleted needs count']],
  ])('are read out of %s', (source, problems) => {
    expect(problemsIn('Screen.tsx', source)).toEqual(problems)
  })
})

/** Anything that is neither a group nor a text becomes an empty text, which is an error in a catalogue. */
function leavesOf(group: object, prefix: string): [path: string, text: string][] {
  // Only plain objects are descended into. Arrays, numbers and null become an empty text, and the
  // optional chaining keeps null from throwing.
  return Object.entries(group).flatMap(([name, value]) =>
    value?.constructor === Object
      ? leavesOf(value, `${prefix}${name}.`)
      : [[prefix + name, typeof value === 'string' ? value : '']],
  )
}

function problemsIn(file: string, source: string): string[] {
  // The set reports a problem once per file, however often the same text is asked for.
  return [...new Set(textRequests(file, source).flatMap(problemsOf))]
}

/**
 * Without `values` the parameters are not known, as when an object is spread into the call, and
 * only the existence of the text is checked. An empty list is different: it means that nothing is
 * passed, so every parameter is missing.
 */
function problemsOf({ namespace = '*', key, values }: TextRequest): string[] {
  // Field help has no English catalogue, and in other texts a colon need not follow a namespace.
  if (namespace === 'fieldHelp' || (!values && !namespaces.has(namespace))) return []

  const asked = `${namespace}:${key}`
  // One list of missing names for each matching key; an empty list means that the key is
  // satisfied.
  const lacking = keysMatching(asked).map((match) =>
    needs.get(match)!.filter((name) => values && !values.includes(name)),
  )
  // No first list means that no key matched. An empty list is truthy and gets past this.
  if (!lacking[0]) return [`no text for ${asked}`]
  // One satisfied key is enough, since a pattern can match several with different parameters.
  // Otherwise the first match supplies the names: "lock:backoff" called with `secs` gives
  // "lock:backoff needs seconds".
  return lacking.some((names) => names.length === 0) ? [] : [`${asked} needs ${lacking[0].join(', ')}`]
}

function keysMatching(asked: string): string[] {
  if (needs.has(asked)) return [asked]
  // Escaping comes first, so dots in the key stay literal, and then each escaped star becomes
  // `.+`. "common:nav.*" therefore matches "common:nav.hosts" and deeper keys, but not
  // "common:nav." alone.
  const pattern = new RegExp(`^${RegExp.escape(asked).replaceAll('\\*', '.+')}$`)
  return [...needs.keys()].filter((key) => pattern.test(key))
}
