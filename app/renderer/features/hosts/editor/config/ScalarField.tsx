/*
 * Chooses and draws the input for a setting that holds a single value, according to the kind in
 * its descriptor. The inputs share one pattern: useConfigField supplies the own value, the
 * inherited one and the frame, and an edit goes back through set. An own value of undefined lets
 * the inherited one apply, while null is an explicit none, so the inputs differ mainly in what an
 * emptied field means. Settings that a team policy covers also show a lock.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { TAB_COLORS } from '#core-model/appearance/appearance'
import { ConfigOverrides } from '#core-model/hosts/host-config'
import { SETTINGS } from '#core-model/records/record-fields'
import { platform } from '../../../../bridge.ts'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { NumberField } from '../../../../kit/controls/NumberField.tsx'
import { SecretInput } from '../../../../kit/controls/SecretInput.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { TabColorMark } from '../../../../kit/display/TabColor.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { InheritedHint } from '../../../../kit/forms/InheritedHint.tsx'
import { PolicyLock, managedSetting } from '../../../../kit/forms/PolicyLock.tsx'
import { useTeamPolicy } from '../../../../state/team-policy.ts'
import { useConfigEdit, useConfigField } from './context.ts'
import type { Descriptor, ScalarDescriptor } from './fields.ts'
import { SELECT_OPTIONS } from './hints.ts'

/**
 * Each test narrows the descriptor's type, so their order matters: after the fourth, only numbers
 * are left. Line height is the one number that is edited with decimals.
 */
export function ScalarField({ field }: { field: ScalarDescriptor }) {
  if (field.kind === 'boolean') return <BooleanField field={field} />
  if (field.kind === 'select') return <SelectField field={field} />
  if (field.kind === 'secret') return <SecretField field={field} />
  if (field.kind !== 'number') return <TextValueField field={field} />
  return field.key === 'lineHeight' ? <FractionField field={field} /> : <WholeNumberField field={field} />
}

/**
 * A checkbox has no room for a third state, so it shows the own value or else the inherited one,
 * and a click always stores an own true or false. Returning to the inherited value is left to the
 * hint below it.
 */
function BooleanField({ field: { key } }: { field: Descriptor<'boolean'> }) {
  const { t } = useTranslation('hosts')
  const { effective } = useConfigEdit()
  const { own, inherited, set, frame } = useConfigField(key)
  const checked = own ?? inherited ?? false
  // True with a proxy in force or at least one hop. Without a proxy, a chain of two gives
  // Boolean(2), and an empty chain gives Boolean(0), which is false.
  const isIndirect = Boolean(effective.proxy.value ?? effective.hostChain.value?.length)
  // Either false or the last part of the translation key for the reason. The platform is tested
  // first, so on Windows that reason is shown even when there is a chain as well.
  const blocked = key === 'moshEnabled' && (platform() === 'win32' ? 'windows' : isIndirect && 'chain')
  return (
    <div data-field="" className="flex flex-col gap-0.5">
      <Checkbox
        label={frame.label}
        help={frame.help}
        checked={checked}
        // A setting that is on can always be turned off.
        disabled={Boolean(blocked) && !checked}
        onCheckedChange={set}
      />
      <div className="flex flex-col gap-1 pl-6">
        <InheritedHint inherited={frame.inherited} onClearOverride={frame.onClearOverride} />
        {blocked && <HelpText>{t(`editor.moshBlocked.${blocked}`)}</HelpText>}
        {key === 'legacyAlgorithms' && <TeamLock setting="ssh.legacyAlgorithms" />}
      </div>
    </div>
  )
}

/**
 * Selects the own value only; the inherited one appears as the placeholder, so it isn't mistaken
 * for a choice. A picked value passes through the schema of this key before it is stored. The
 * color mark, in contrast, shows the color in force.
 */
function SelectField({ field: { key } }: { field: Descriptor<'select'> }) {
  const { t } = useTranslation('hosts')
  const { id, own, inherited, set, frame } = useConfigField(key)
  return (
    <Field {...frame}>
      <div className="flex items-center gap-2">
        <Select
          id={id}
          className="flex-1"
          value={own}
          onValueChange={(value) => set(ConfigOverrides.shape[key].parse(value))}
          options={SELECT_OPTIONS[key](t)}
          placeholder={frame.inherited?.value ?? t('editor.none')}
        />
        {key === 'tabColor' && (
          <TabColorMark color={TAB_COLORS.find((color) => color === (own ?? inherited)) ?? null} />
        )}
      </div>
      {key === 'agentForwarding' && <TeamLock setting="ssh.agentForwarding" />}
    </Field>
  )
}

/**
 * Emptying a 'text' field stores undefined and so inherits again, while 'nullableText' stores
 * null, which blocks the inherited value. Both look empty, so the placeholder tells them apart:
 * "none" for null, otherwise the inherited text.
 */
function TextValueField({ field: { key, kind } }: { field: Descriptor<'text' | 'nullableText'> }) {
  const { t } = useTranslation('hosts')
  const { id, own, inherited, set, frame } = useConfigField(key)
  return (
    <Field {...frame}>
      <Input
        id={id}
        spellCheck={false}
        value={own ?? ''}
        placeholder={own === null ? t('editor.none') : (inherited ?? undefined)}
        onChange={({ target }) => set(target.value || (kind === 'text' ? undefined : null))}
      />
    </Field>
  )
}

/**
 * An emptied secret becomes null, not undefined, so it doesn't fall back to inheriting; the
 * frame's clear action is there for that. An inherited secret is not used as a placeholder.
 */
function SecretField({ field: { key } }: { field: Descriptor<'secret'> }) {
  const { t } = useTranslation('hosts')
  const { id, own, set, frame } = useConfigField(key)
  const policy = useTeamPolicy().keysOnly(useConfigEdit().records.vaultId)
  // The policy locks login secrets only; other secrets stay editable. While it applies, the input
  // is shown empty, but the stored value is not touched.
  const keysOnly = SETTINGS[key].is.secret === 'login' && policy
  return (
    <Field {...frame}>
      <SecretInput
        id={id}
        disabled={Boolean(keysOnly)}
        value={keysOnly ? '' : (own ?? '')}
        placeholder={own === null ? t('editor.none') : undefined}
        onValueChange={(text) => set(text || null)}
      />
      {keysOnly && <PolicyLock item={managedSetting(keysOnly)} />}
    </Field>
  )
}

/**
 * Empty text has to be caught before the conversion, because Number('') is 0 and would be stored
 * as an own value. A real 0 is still displayed, since ?? replaces only null and undefined.
 */
function WholeNumberField({ field: { key, min, max } }: { field: Descriptor<'number'> }) {
  const { id, own, inherited, set, frame } = useConfigField(key)
  return (
    <Field {...frame}>
      <NumberField
        id={id}
        className="max-w-40"
        min={min}
        max={max}
        value={String(own ?? '')}
        placeholder={String(inherited ?? '')}
        onValueChange={(text) => set(text === '' ? undefined : Number(text))}
      />
    </Field>
  )
}

/**
 * Holds two versions of the value during typing: the text as typed and the number in the config.
 * For "1.0" the text stays "1.0" while 1 is stored; on blur the text is discarded and the config's
 * number is the source again.
 */
function FractionField({ field: { key, min, max } }: { field: Descriptor<'number'> }) {
  const { id, own, inherited, set, frame } = useConfigField(key)
  // The browser reports "1." as empty, so the typed text is kept until the field loses the focus.
  const [typed, setTyped] = useState<string>()
  return (
    <Field {...frame}>
      <Input
        id={id}
        type="number"
        className="max-w-40"
        min={min}
        max={max}
        step={0.1}
        value={typed ?? own ?? ''}
        placeholder={String(inherited ?? '')}
        onBlur={() => setTyped(undefined)}
        onChange={({ target }) => {
          setTyped(target.value)
          // valueAsNumber is NaN for an empty input, so that case is stored as undefined instead.
          set(target.value === '' ? undefined : target.valueAsNumber)
        }}
      />
    </Field>
  )
}

/**
 * Shows the lock if the team policy of the record's vault has an override for this setting, and
 * nothing otherwise.
 */
function TeamLock({ setting }: { setting: 'ssh.agentForwarding' | 'ssh.legacyAlgorithms' }) {
  const block = useTeamPolicy().override(useConfigEdit().records.vaultId, setting)
  return block && <PolicyLock item={managedSetting(block)} />
}
