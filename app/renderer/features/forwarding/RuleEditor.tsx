/*
 * Edits a forwarding rule or creates a new one, either as a wizard or as one full form. Both
 * layouts draw the same field components over a single form state, so switching between them keeps
 * what was typed. The form holds a draft, and ruleFieldsFromDraft turns it into the fields used
 * for the preview, for the edited version given to the panel and for the save. On submit, store
 * writes the rule and onSaved receives the id that came back.
 */
import { type ComponentProps, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newRecord } from '#core-model/ids'
import { ruleMapping } from '../../format/forwards.ts'
import { invoke } from '../../bridge.ts'
import { FORWARD_FLAGS } from '../../format/ssh-text.ts'
import { ChoiceCards } from '../../kit/controls/ChoiceCards.tsx'
import { Combobox } from '../../kit/controls/Combobox.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { useHostOptions } from '../../kit/controls/record-options.ts'
import { Select } from '../../kit/controls/Select.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { EditorPanel } from '../../kit/forms/EditorPanel.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { FieldRow } from '../../kit/forms/FieldRow.tsx'
import { useDefaultFormMode } from '../../kit/forms/form-mode.ts'
import { type FormState, useForm } from '../../kit/forms/form-state.ts'
import { FormSection } from '../../kit/forms/FormSection.tsx'
import { FullForm } from '../../kit/forms/FullForm.tsx'
import { type WizardStep, Wizard } from '../../kit/forms/Wizard.tsx'
import { announceFailure, toast } from '../../kit/layers/toast.ts'
import { saveWritten, useNewest, useViewOnly } from '../../state/entities.ts'
import { hostName } from '../../state/host-names.ts'
import { errorTexts } from '../../validation/error-text.ts'
import {
  type RuleDraft,
  type RuleFields as RuleValues,
  bindExposesNetwork,
  emptyRuleDraft,
  ruleDraftFromRule,
  ruleFieldsFromDraft,
  validateRuleForm,
} from '../../validation/forward-rule.ts'
import type { Host, Rule } from './rows.ts'

/**
 * The hosts may come from several vaults, as the editor narrows them itself. The id given to
 * onSaved is the one returned by the save, which for a new rule is the first the parent hears of
 * it.
 */
export interface RuleEditorProps {
  /** Undefined for a new rule. */
  rule: Rule | undefined
  hosts: readonly Host[]
  onSaved: (ruleId: string) => void
  onClose: () => void
}

/**
 * The fields of the wizard step for ports, named like the keys that validate returns. The steps
 * for kind and start list no fields, since validate returns no error for either.
 */
const PORT_FIELDS = ['label', 'bindAddress', 'bindPort', 'destHost', 'destPort']

export function RuleEditor({ rule: opened, hosts: allHosts, onSaved, onClose }: RuleEditorProps) {
  const { t } = useTranslation('forwarding')
  const newest = useNewest(opened)
  // The version that the form is based on. It is held in state so that a newer version of the
  // opened rule does not replace it on its own, and store passes it to saveWritten together with
  // the edited rule.
  const [rule, setRule] = useState(opened)
  // A rule and its host must be in the same vault.
  const hosts = rule ? allHosts.filter(({ vaultId }) => vaultId === rule.vaultId) : allHosts
  // The default counts on the first render alone; after that the mode follows the switches made in
  // the editor.
  const [mode, setMode] = useState(useDefaultFormMode())
  // A new rule starts with its host chosen when there is no real choice: with one host h1 the
  // draft begins with h1, while with no host or with two nothing is preselected.
  const form = useForm({
    values: rule ? ruleDraftFromRule(rule) : emptyRuleDraft(hosts.length === 1 ? hosts[0]!.id : ''),
    // Picks out the six fields that have a place to show an error. The review below looks at all
    // values in form.errors, so an error on a key without an input would hide the mapping with no
    // visible reason.
    validate(draft) {
      const { hostId, label, bindAddress, bindPort, destHost, destPort } = errorTexts(validateRuleForm(draft))
      return { hostId, label, bindAddress, bindPort, destHost, destPort }
    },
    // The function store is declared further down and hoisted, and it reads the rule and host of
    // the same render. The created message is for new rules; for a changed rule the parent learns
    // of the save through onSaved.
    async submit(draft) {
      const fields = ruleFieldsFromDraft(draft)
      const ruleId = await store(fields).catch(announceFailure(t('toast.saveFailed')))
      if (!rule) toast({ variant: 'success', title: t('toast.created', { name: fields.label }) })
      onSaved(ruleId)
    },
    viewOnly: useViewOnly(rule?.vaultId),
  })
  const { viewOnly } = form.panel
  // It moves to another vault with its host.
  if (newest && newest.vaultId !== rule?.vaultId) {
    // Setting state during render makes React run the component again at once, now with hosts
    // filtered by the new vault. The draft is rebased in the same step, so the form and the rule
    // describe the same version. For a rule opened in vault A and moved to B, the first pass
    // stores the B version, and the next compares B with B and stops.
    setRule(newest)
    form.rebase(ruleDraftFromRule(newest))
  }
  const draft = form.values
  // The lookup uses the narrowed list, so host is undefined both when none is chosen and when the
  // chosen one is not in the vault of the rule.
  const host = hosts.find(({ id }) => id === draft.hostId)
  const name = host && hostName(host)
  // Computed on each render, also from a draft that is still incomplete or invalid.
  const fields = ruleFieldsFromDraft(draft)

  async function store(saved: RuleValues): Promise<string> {
    // The form fields are laid over the base rule, so properties that the form does not edit keep
    // their values.
    if (rule) return (await saveWritten(rule, { ...rule, ...saved })).id
    if (!host) throw new Error(t('errors.hostRequired'))
    // A new rule takes its vault from the chosen host, which keeps the two in the same vault. The
    // check above stops a save without a host, and its error reaches the catch in submit.
    const entity = { ...newRecord(host.vaultId, Date.now()), type: 'port_forward_rule' as const, ...saved }
    return (await invoke('entities.save', { entity })).id
  }

  // Builds one wizard step. The texts follow from the id, so host reads wizard.hostTitle and
  // wizard.hostHint, and a new id needs both of them.
  const step = (id: 'kind' | 'host' | 'ports' | 'start', checked: string[], render: WizardStep['render']) => ({
    id,
    title: t(`wizard.${id}Title`),
    hint: t(`wizard.${id}Hint`),
    fields: checked,
    render,
  })
  const steps = [
    { ...step('kind', [], () => <RuleKindChoice form={form} />), help: 'forward.kind' as const },
    step('host', ['hostId'], () => <HostField form={form} hosts={hosts} />),
    step('ports', PORT_FIELDS, () => <PortFields form={form} />),
    step('start', [], () => <AutoStartField form={form} />),
  ]
  // The mapping line waits until no field has an error, because it describes the whole rule. The
  // error object keeps its keys when all is well, so the values are tested and not the number of
  // keys: a label of undefined beside a text for destPort still hides the line.
  const review = [
    { key: 'kind', label: t('review.kind'), value: t(`kind.${draft.kind}`) },
    { key: 'host', label: t('review.host'), value: name ?? '' },
    { key: 'label', label: t('review.label'), value: fields.label },
    ...(!Object.values(form.errors).some(Boolean)
      ? [{ key: 'mapping', label: t('review.mapping'), value: ruleMapping(t, fields, name), stacked: true }]
      : []),
    { key: 'start', label: t('autoStart.label'), value: t(`autoStart.${draft.autoStart}`) },
  ]
  const saveLabel = t(rule ? 'save' : 'wizard.finish')

  // A view-only rule is shown in the full form whatever the mode, and gets no button to the
  // wizard. For a new rule the vault of the panel follows the chosen host and stays undefined
  // until there is one. The edit pair exists just for an existing rule, as a new one has no
  // earlier version.
  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title={viewOnly ? t('readOnlyTitle', { name: rule?.label }) : t(rule ? 'editTitle' : 'newTitle')}
      vaultId={rule?.vaultId ?? host?.vaultId}
      edit={rule && { opened: rule, edited: { ...rule, ...fields } }}
      {...form.panel}
    >
      {(cancel) =>
        mode === 'wizard' && !viewOnly ? (
          <Wizard
            steps={steps}
            review={review}
            finishLabel={saveLabel}
            onSkipToForm={() => setMode('form')}
            onCancel={cancel}
            {...form.wizard}
          />
        ) : (
          <FullForm
            submitLabel={saveLabel}
            onUseWizard={viewOnly ? undefined : () => setMode('wizard')}
            onCancel={cancel}
            {...form.fullForm}
          >
            <FormSection title={t('sections.rule')}>
              <Field label={t('wizard.kindTitle')} htmlFor="rule-kind" help="forward.kind">
                <RuleKindChoice form={form} />
              </Field>
              <HostField form={form} hosts={hosts} />
            </FormSection>
            <FormSection title={t('sections.ports')}>
              <PortFields form={form} />
            </FormSection>
            <FormSection title={t('sections.start')}>
              <AutoStartField form={form} />
            </FormSection>
          </FullForm>
        )
      }
    </EditorPanel>
  )
}

/**
 * The order is that of the cards. Each value also serves as a key into FORWARD_FLAGS and into the
 * kind and kindDescription texts, so a new kind needs all three.
 */
const KINDS = ['local', 'remote', 'dynamic'] as const
const AUTO_STARTS = ['none', 'on-connect', 'on-app-start'] as const

interface RuleFieldsProps {
  form: FormState<RuleDraft>
}

/**
 * The id must stay equal to the htmlFor of the field that wraps this choice in the full form; the
 * wizard step shows it without that field.
 */
function RuleKindChoice({ form }: RuleFieldsProps) {
  const { t } = useTranslation('forwarding')
  return (
    <ChoiceCards
      id="rule-kind"
      aria-label={t('fields.kind')}
      {...form.bind('kind')}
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
 * Does no filtering by vault, so the caller must pass the list already narrowed to the vault of
 * the rule.
 */
function HostField({ hosts, form }: RuleFieldsProps & { hosts: readonly Host[] }) {
  const { t } = useTranslation('forwarding')
  const options = useHostOptions(hosts)
  return (
    <Field label={t('fields.host')} htmlFor="rule-host" help="forward.host" required {...form.check('hostId')}>
      <Combobox id="rule-host" {...form.bind('hostId')} options={options} placeholder={t('form.hostPlaceholder')} />
    </Field>
  )
}

function PortFields({ form }: RuleFieldsProps) {
  const { t } = useTranslation('forwarding')
  const draft = form.values
  const isRemote = draft.kind === 'remote'

  // Draws one text input for a key of the draft and derives its ids from that key: bindPort gives
  // rule-bindPort and the help entry forward.bindPort, while label alone uses forward.name. Ports
  // stay in the draft as the typed text. The extra input props are spread last, so they win over
  // the defaults set here.
  function field(
    name: 'label' | 'bindAddress' | 'bindPort' | 'destHost' | 'destPort',
    label: string,
    input?: ComponentProps<typeof Input>,
  ) {
    return (
      <Field
        label={label}
        htmlFor={`rule-${name}`}
        help={name === 'label' ? 'forward.name' : `forward.${name}`}
        required={name !== 'bindAddress'}
        {...form.check(name)}
      >
        <Input
          id={`rule-${name}`}
          spellCheck={false}
          value={draft[name]}
          onChange={({ target }) => form.change({ [name]: target.value })}
          {...input}
        />
      </Field>
    )
  }

  const bindHint = t(isRemote ? 'fields.bindAddressRemoteHelper' : 'fields.bindAddressHelper')
  // The destination inputs are left out for a dynamic rule, but nothing here clears their values
  // in the draft. The warning follows the bind address as it is typed, without waiting for a
  // submit.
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

function AutoStartField({ form }: RuleFieldsProps) {
  const { t } = useTranslation('forwarding')
  return (
    <Field label={t('autoStart.label')} htmlFor="rule-auto-start" help="forward.autoStart">
      <Select
        id="rule-auto-start"
        {...form.bind('autoStart')}
        options={AUTO_STARTS.map((value) => ({ value, label: t(`autoStart.${value}`) }))}
      />
    </Field>
  )
}
