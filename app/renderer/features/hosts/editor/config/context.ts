import { createContext, use } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import { i18n } from '../../../../i18n/i18n.ts'
import type { FieldProps } from '../../../../kit/forms/Field.tsx'
import type { ConfigDraft } from './draft.ts'
import { type FieldKey, helpOf, INHERIT, labelOf, NONE } from './fields.ts'
import { inheritedHint } from './hints.ts'
import type { EditorRecords } from './records.ts'

/** What the host and group editors provide to their field editors. */
export interface ConfigEdit {
  form: {
    values: ConfigDraft
    change: (some: Partial<ConfigDraft>) => void
    /** Props for the `Field` of that name. */
    check: (name: string) => Pick<FieldProps, 'error' | 'onBlur' | 'registerField'>
  }
  inherited: ResolvedHostConfig
  effective: ResolvedHostConfig
  records: EditorRecords
  /** The id of the host or group. */
  id: string
}

export const ConfigEditProvider = createContext<ConfigEdit | undefined>(undefined)

export function useConfigEdit(): ConfigEdit {
  const edit = use(ConfigEditProvider)
  if (!edit) throw new Error('config fields must be inside a ConfigEditProvider')
  return edit
}

/** One inheritable field: its own value, its setter, and the props of its `Field`. */
export function useConfigField<Key extends FieldKey>(key: Key) {
  const { t } = useTranslation('hosts')
  const edit = useConfigEdit()
  const { config } = edit.form.values
  const id = `config-${key}`
  const inherited: ResolvedHostConfig[Key]['value'] = edit.inherited[key].value

  const hint = inheritedHint(t, key, edit.inherited[key], edit.records)

  /** `undefined` makes the field inherit again. */
  function set(value: ConfigOverrides[Key]): void {
    const next = { ...config, [key]: value }
    if (value === undefined) delete next[key]
    edit.form.change({ config: next })
  }

  return {
    id,
    own: config[key],
    inherited,
    set,
    /** For pickers: the inherited value and "None", or only "None" where nothing is inherited. */
    unset: [
      ...(hint ? [{ value: INHERIT, label: t('editor.inherited', { value: hint.value }) } as const] : []),
      { value: hint || config[key] === null ? NONE : INHERIT, label: t('editor.none') } as const,
    ],
    frame: {
      htmlFor: id,
      label: i18n.t(labelOf(key)),
      help: helpOf(key),
      inherited: hint,
      onClearOverride: key in config ? () => set(undefined) : undefined,
      ...edit.form.check(key),
    },
  }
}
