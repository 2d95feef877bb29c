import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newRecord } from '#core-model/base'
import { invoke } from '../../bridge.ts'
import { editedFields } from '../../kit/forms/form-state.ts'
import { EditorPanel } from '../../kit/forms/EditorPanel.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { useDefaultFormMode } from '../../kit/forms/form-mode.ts'
import { useFormValidation } from '../../kit/forms/form-validation.ts'
import { FormSection } from '../../kit/forms/FormSection.tsx'
import { FullForm } from '../../kit/forms/FullForm.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { Wizard, type WizardStep } from '../../kit/forms/Wizard.tsx'
import { announceFailure, toast } from '../../kit/layers/toast.ts'
import { updateEntity, useViewOnly } from '../../state/entities.ts'
import {
  type RuleDraft,
  emptyRuleDraft,
  ruleDraftFromRule,
  ruleFieldsFromDraft,
  validateRuleForm,
} from '../../validation/forward-rule.ts'
import { ruleMapping } from './present.ts'
import type { Host, Rule } from './rows.ts'
import { AutoStartField, HostField, PortFields, RuleKindChoice } from './RuleFields.tsx'

export interface RuleEditorProps {
  /** Undefined for a new rule. */
  rule: Rule | undefined
  hosts: readonly Host[]
  onSaved: (ruleId: string) => void
  onClose: () => void
}

const PORT_FIELDS = ['label', 'bindAddress', 'bindPort', 'destHost', 'destPort']
/** In the order of the form, so that the first invalid field gets the focus. */
const ORDER = ['hostId', ...PORT_FIELDS]

export function RuleEditor({ rule, hosts, onSaved, onClose }: RuleEditorProps) {
  const { t } = useTranslation('forwarding')
  const viewOnly = useViewOnly(rule?.vaultId)
  const [mode, setMode] = useState(useDefaultFormMode())
  const [initial] = useState(() =>
    rule ? ruleDraftFromRule(rule) : emptyRuleDraft(hosts.length === 1 ? hosts[0]!.id : ''),
  )
  const [draft, setDraft] = useState(initial)
  const fullForm = useFormValidation()
  const errors = validateRuleForm(draft)
  const host = hosts.find(({ id }) => id === draft.hostId)
  const fields = ruleFieldsFromDraft(draft)

  async function store(): Promise<string> {
    if (rule) {
      const edited = editedFields(fields, ruleFieldsFromDraft(initial))
      await updateEntity(rule, (newest) => ({ ...newest, ...edited }))
      return rule.id
    }
    if (!host) throw new Error(t('errors.hostRequired'))
    const entity = { ...newRecord(host.vaultId, Date.now()), type: 'port_forward_rule' as const, ...fields }
    return (await invoke('entities.save', { entity })).id
  }

  const { submit, isBusy, error } = useSubmit(!viewOnly, async () => {
    const ruleId = await store().catch(announceFailure(t('toast.saveFailed')))
    if (!rule) toast({ variant: 'success', title: t('toast.created', { name: fields.label }) })
    onSaved(ruleId)
  })

  const shared = { draft, errors, change: (patch: Partial<RuleDraft>) => setDraft((old) => ({ ...old, ...patch })) }
  const step = (id: 'kind' | 'host' | 'ports' | 'start', checked: string[], render: WizardStep['render']) => ({
    id,
    title: t(`wizard.${id}Title`),
    hint: t(`wizard.${id}Hint`),
    fields: checked,
    render,
  })
  const steps = [
    { ...step('kind', [], () => <RuleKindChoice {...shared} />), help: 'forward.kind' as const },
    step('host', ['hostId'], (form) => <HostField {...shared} form={form} hosts={hosts} />),
    step('ports', PORT_FIELDS, (form) => <PortFields {...shared} form={form} />),
    step('start', [], () => <AutoStartField {...shared} />),
  ]
  const review = [
    { key: 'kind', label: t('review.kind'), value: t(`kind.${draft.kind}`) },
    { key: 'host', label: t('review.host'), value: host?.label ?? '' },
    { key: 'label', label: t('review.label'), value: fields.label },
    ...(Object.keys(errors).length === 0
      ? [{ key: 'mapping', label: t('review.mapping'), value: ruleMapping(t, fields, host?.label), stacked: true }]
      : []),
    { key: 'start', label: t('autoStart.label'), value: t(`autoStart.${draft.autoStart}`) },
  ]
  const saveLabel = t(rule ? 'save' : 'wizard.finish')

  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title={viewOnly ? t('readOnlyTitle', { name: initial.label }) : t(rule ? 'editTitle' : 'newTitle')}
      dirty={!viewOnly && JSON.stringify(draft) !== JSON.stringify(initial)}
      viewOnly={viewOnly}
    >
      {(cancel) =>
        mode === 'wizard' && !viewOnly ? (
          <Wizard
            steps={steps}
            errors={errors}
            review={review}
            finishLabel={saveLabel}
            onFinish={submit}
            onSkipToForm={() => setMode('form')}
            onCancel={cancel}
            error={error}
            busy={isBusy}
          />
        ) : (
          <FullForm
            submitLabel={saveLabel}
            readOnly={viewOnly}
            onSubmit={() => fullForm.submit(errors, ORDER) && submit()}
            onUseWizard={viewOnly ? undefined : () => setMode('wizard')}
            onCancel={cancel}
            error={error}
            busy={isBusy}
          >
            <FormSection title={t('sections.rule')}>
              <Field label={t('wizard.kindTitle')} htmlFor="rule-kind" help="forward.kind">
                <RuleKindChoice {...shared} />
              </Field>
              <HostField {...shared} form={fullForm} hosts={hosts} />
            </FormSection>
            <FormSection title={t('sections.ports')}>
              <PortFields {...shared} form={fullForm} />
            </FormSection>
            <FormSection title={t('sections.start')}>
              <AutoStartField {...shared} />
            </FormSection>
          </FullForm>
        )
      }
    </EditorPanel>
  )
}
