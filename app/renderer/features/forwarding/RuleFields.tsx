/*
 * Draws the inputs of a forwarding rule: its kind, host, ports and auto start. The components keep
 * no copy of the draft: they show the one they are given and report each edit as a patch through
 * change, which the caller must merge and pass back for the input to show it. The host and port
 * fields also take the errors of the caller and hand them to form.field, which supplies the
 * matching props for the surrounding field.
 */
import { type ComponentProps, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { FORWARD_FLAGS } from '../../format/ssh-text.ts'
import { byLabel } from '../../format/collate.ts'
import { ChoiceCards } from '../../kit/controls/ChoiceCards.tsx'
import { Combobox } from '../../kit/controls/Combobox.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { Select } from '../../kit/controls/Select.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { FieldRow } from '../../kit/forms/FieldRow.tsx'
import type { FormValidation } from '../../kit/forms/form-validation.ts'
import { type RuleDraft, bindExposesNetwork, type validateRuleForm } from '../../validation/forward-rule.ts'
import type { Host } from './rows.ts'

/**
 * Sets the order of the cards; each value is also looked up in FORWARD_FLAGS and in two groups of
 * texts.
 */
const KINDS = ['local', 'remote', 'dynamic'] as const
const AUTO_STARTS = ['none', 'on-connect', 'on-app-start'] as const

/**
 * A patch holds just the edited key, such as kind set to 'remote', so change must merge it into
 * the draft and not replace the draft with it.
 */
export interface DraftProps {
  draft: RuleDraft
  change: (patch: Partial<RuleDraft>) => void
}

/**
 * The errors must belong to the same draft that is passed along, since nothing here validates it
 * again.
 */
export interface CheckedDraftProps extends DraftProps {
  errors: ReturnType<typeof validateRuleForm>
  form: FormValidation
}

export function RuleKindChoice({ draft, change }: DraftProps) {
  const { t } = useTranslation('forwarding')
  return (
    <ChoiceCards
      id="rule-kind"
      aria-label={t('fields.kind')}
      value={draft.kind}
      onValueChange={(kind) => change({ kind })}
      options={KINDS.map((value) => ({
        value,
        title: t(`kind.${value}`),
        aside: <span className="font-mono text-sm font-normal text-muted">{FORWARD_FLAGS[value]}</span>,
        description: t(`kindDescription.${value}`),
      }))}
    />
  )
}

/**
 * Any error on hostId is shown as the text for a required host, whatever the error says.
 */
export function HostField({ hosts, draft, change, errors, form }: CheckedDraftProps & { hosts: readonly Host[] }) {
  const { t } = useTranslation('forwarding')
  // The map makes a new array, so sorting in place leaves the hosts prop untouched. The memo
  // depends on the identity of hosts: a caller that builds a new array on each render makes it
  // sort each time.
  const options = useMemo(() => hosts.map(({ id, label }) => ({ value: id, label })).sort(byLabel), [hosts])
  return (
    <Field
      label={t('fields.host')}
      htmlFor="rule-host"
      help="forward.host"
      required
      {...form.field('hostId', errors.hostId && t('errors.hostRequired'))}
    >
      <Combobox
        id="rule-host"
        value={draft.hostId}
        onValueChange={(hostId) => change({ hostId })}
        options={options}
        placeholder={t('form.hostPlaceholder')}
      />
    </Field>
  )
}

export function PortFields({ draft, change, errors, form }: CheckedDraftProps) {
  // Keys without a prefix resolve in forwarding, the first namespace. Loading forms as well lets
  // an error key with that prefix be translated.
  const { t } = useTranslation(['forwarding', 'forms'])
  const isRemote = draft.kind === 'remote'

  // Covers the error keys other than hostId, which is picked from a list in HostField. An error is
  // a translation key here and is translated before it goes to form.field; without one, undefined
  // is passed on. The bind address is the one input not marked as required.
  function field(name: Exclude<keyof typeof errors, 'hostId'>, label: string, input?: ComponentProps<typeof Input>) {
    const error = errors[name]
    return (
      <Field
        label={label}
        htmlFor={`rule-${name}`}
        help={name === 'label' ? 'forward.name' : `forward.${name}`}
        required={name !== 'bindAddress'}
        {...form.field(name, error && t(error))}
      >
        <Input
          id={`rule-${name}`}
          spellCheck={false}
          value={draft[name]}
          onChange={({ target }) => change({ [name]: target.value })}
          {...input}
        />
      </Field>
    )
  }

  // For a remote rule the listening side is on the host, so the hint and the port label change
  // with the kind.
  const bindHint = t(isRemote ? 'fields.bindAddressRemoteHelper' : 'fields.bindAddressHelper')
  // A dynamic rule hides the destination inputs without touching their values, so switching from
  // local to dynamic and back sends patches for kind alone and shows the earlier destination
  // again.
  return (
    <>
      {field('label', t('fields.label'), { placeholder: t('form.labelPlaceholder') })}
      <FieldRow hint={`${bindHint} ${t('fields.bindPortHelper')}`}>
        {field('bindAddress', t('fields.bindAddress'))}
        {field('bindPort', t(isRemote ? 'fields.bindPortRemote' : 'fields.bindPortLocal'), { inputMode: 'numeric' })}
      </FieldRow>
      {bindExposesNetwork(draft.bindAddress) && <Notice tone="warning">{t('fields.bindAddressExposed')}</Notice>}
      {draft.kind !== 'dynamic' && (
        <FieldRow hint={t(isRemote ? 'fields.destHostRemoteHelper' : 'fields.destHostLocalHelper')}>
          {field('destHost', t('fields.destHost'))}
          {field('destPort', t('fields.destPort'), { inputMode: 'numeric' })}
        </FieldRow>
      )}
    </>
  )
}

export function AutoStartField({ draft, change }: DraftProps) {
  const { t } = useTranslation('forwarding')
  return (
    <Field label={t('autoStart.label')} htmlFor="rule-auto-start" help="forward.autoStart">
      <Select
        id="rule-auto-start"
        value={draft.autoStart}
        onValueChange={(autoStart) => change({ autoStart })}
        options={AUTO_STARTS.map((value) => ({ value, label: t(`autoStart.${value}`) }))}
      />
    </Field>
  )
}
