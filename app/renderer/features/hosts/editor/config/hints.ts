/*
 * Turns setting values into the words that the host and group editors show: what a field inherits
 * and from where, and the labels of the choices in select fields. inheritedHint decides whether
 * there is a hint at all and leaves its wording to formatValue, which goes by the type of the
 * value and asks nameOf about strings that stand for a label or a record. nameOf reads the same
 * option lists that are exported here, so a hint and an option with the same value read alike.
 */
import type { TFunction } from 'i18next'
import { TAB_COLORS } from '#core-model/appearance/appearance'
import { CHARSETS, TermType } from '#core-model/base'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { SETTINGS } from '#core-model/records/record-fields'
import type { Resolved } from '#core-model/hosts/resolve-host'
import { normalizeTriggers } from '#core-model/notifications/notifications'
import { i18n } from '../../../../i18n/i18n.ts'
import type { Option } from '../../../../kit/controls/options.ts'
import type { InheritedHintProps } from '../../../../kit/forms/InheritedHint.tsx'
import { hostName } from '../../../../state/host-names.ts'
import { currentSettings } from '../../../../state/settings.ts'
import { MATCH_APP_THEME_ID, themeChoices } from '../../../../workspace/themes.ts'
import type { FieldKey, SelectKey } from './fields.ts'
import type { EditorRecords } from './records.ts'

type T = TFunction<'hosts'>
type Value = NonNullable<ConfigOverrides[FieldKey]>

const plain = (values: readonly string[]) => values.map((value) => ({ value, label: value }))

/**
 * Functions instead of finished lists, so that each call uses the caller's translations and the
 * custom themes of that moment.
 */
export const SELECT_OPTIONS: Record<SelectKey, (t: T) => Option[]> = {
  agentForwarding: (t) => [
    { value: 'off', label: t('editor.agentForwarding.off') },
    { value: 'auth-key', label: t('editor.agentForwarding.authKey') },
    { value: 'all-keys', label: t('editor.agentForwarding.allKeys') },
  ],
  themeId: () => themeChoices(currentSettings().customThemes).map(({ id, name }) => ({ value: id, label: name })),
  tabColor: (t) => (['none', ...TAB_COLORS] as const).map((value) => ({ value, label: t(`editor.tabColor.${value}`) })),
  charset: () => plain(CHARSETS),
  termType: () => plain(TermType.options),
  backspace: (t) => [
    { value: 'del', label: t('editor.backspace.del') },
    { value: 'ctrl-h', label: t('editor.backspace.ctrlH') },
  ],
}

/** The line below a field. None for an empty default. */
export function inheritedHint(
  t: T,
  key: FieldKey,
  { value, source: { kind, name } }: Resolved<Value>,
  records: EditorRecords,
): InheritedHintProps['inherited'] {
  // Null comes first because Object.keys(null) would throw. Both {} and [] have no keys and count
  // as nothing, but false and 0 do not: a default of false still gives a hint.
  const isNothing = value === null || value === '' || (typeof value === 'object' && Object.keys(value).length === 0)
  // Only a default is left out. A null from a group still gives the hint "None", since it hides
  // whatever lies further up.
  if (kind === 'default' && (isNothing || (key === 'tabColor' && value === 'none'))) return undefined
  const sourceName =
    kind === 'default' || kind === 'host' ? undefined : t(`editor.source.${kind}`, { name: name ?? kind })
  return { value: formatValue(t, key, value, records), sourceName }
}

export function formatValue(t: T, key: FieldKey, value: Value | null, records: EditorRecords): string {
  if (value === null || value === '') return t('editor.none')
  if (typeof value === 'boolean') return t(value ? 'editor.on' : 'editor.off')
  if (typeof value === 'number') return String(value)
  // Must stay above the next line, which falls back to the value itself.
  if (SETTINGS[key].is.secret) return '••••'
  if (typeof value === 'string') return nameOf(t, key, value, records) ?? value
  // A proxy reads like "HTTP proxy:3128", without its login. Other maps show only their names: {
  // STAGE: 'prod' } becomes "STAGE".
  if (!Array.isArray(value))
    return key === 'proxy'
      ? `${value.type.toUpperCase()} ${value.host}:${value.port}`
      : Object.keys(value).join(', ') || t('editor.none')
  if (key === 'hostChain') return value.map((id) => hopName(t, id, records)).join(' → ') || t('editor.chainDirect')
  const triggers = normalizeTriggers(value).map((trigger) => t(`editor.notify.${trigger}`))
  return triggers.join(', ') || t('editor.notify.none')
}

export const hopName = (t: T, id: string, { hosts }: EditorRecords): string =>
  hosts.has(id) ? hostName(hosts.get(id)!) : t('editor.chainMissingHost')

const isSelect = (key: string): key is SelectKey => key in SELECT_OPTIONS

/**
 * Undefined makes formatValue show the value as it is, also for a select value that has no option.
 * A missing record reads as deleted instead of showing its id.
 */
function nameOf(t: T, key: FieldKey, value: string, records: EditorRecords): string | undefined {
  if (key === 'themeId' && value === MATCH_APP_THEME_ID) return i18n.t('settings:appearance.terminalThemeMatchApp')
  if (isSelect(key)) return SELECT_OPTIONS[key](t).find((option) => option.value === value)?.label
  const deleted = i18n.t('common:field.deleted')
  if (key === 'identityId') return records.identities.get(value)?.label ?? deleted
  if (key === 'keyId') return records.keys.get(value)?.label ?? deleted
  if (key === 'startupSnippetId') return records.snippets.get(value)?.name ?? deleted
  return undefined
}
