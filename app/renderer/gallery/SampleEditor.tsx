import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { EditorPanel } from '../kit/forms/EditorPanel.tsx'
import { Field } from '../kit/forms/Field.tsx'
import { useDefaultFormMode } from '../kit/forms/form-mode.ts'
import { type FormValidation, useFormValidation } from '../kit/forms/form-validation.ts'
import { FormSection } from '../kit/forms/FormSection.tsx'
import { FullForm } from '../kit/forms/FullForm.tsx'
import { Input } from '../kit/controls/Input.tsx'
import { toast } from '../kit/layers/toast.ts'
import { Wizard } from '../kit/forms/Wizard.tsx'
import { validateHostForm } from '../validation/forms.ts'

const LABELS = { label: 'Label', address: 'Address', port: 'Port' }
const STEPS = [
  { id: 'name', title: 'Name', hint: 'What you will look for it by.', fields: ['label'] },
  { id: 'place', title: 'Where it is', fields: ['address', 'port'] },
] as const

/** Built like every editor. */
export function SampleEditor({ viewOnly, onClose }: { viewOnly: boolean; onClose: () => void }) {
  const { t } = useTranslation(['forms', 'forwarding'])
  const [mode, setMode] = useState(useDefaultFormMode())
  const [values, setValues] = useState({ label: '', address: '', port: '' })
  const fullForm = useFormValidation()
  const errors = validateHostForm({ ...values, portText: values.port, username: '' })

  function save() {
    toast({ title: `Saved ${values.label}`, variant: 'success' })
    onClose()
  }

  const drawField = (form: FormValidation, name: keyof typeof LABELS) => (
    <Field
      key={name}
      label={LABELS[name]}
      htmlFor={name}
      required={name !== 'port'}
      help={name === 'port' ? 'host.port' : undefined}
      {...form.field(name, errors[name] && t(errors[name]))}
    >
      <Input
        id={name}
        autoFocus={name === 'label'}
        value={values[name]}
        onChange={({ target }) => setValues({ ...values, [name]: target.value })}
      />
    </Field>
  )

  return (
    <EditorPanel
      open
      onOpenChange={onClose}
      title="New host"
      dirty={Object.values(values).some(Boolean)}
      viewOnly={viewOnly}
    >
      {(cancel) =>
        mode === 'wizard' && !viewOnly ? (
          <Wizard
            steps={STEPS.map((step) => ({
              ...step,
              render: (form) => step.fields.map((name) => drawField(form, name)),
            }))}
            errors={errors}
            review={STEPS.flatMap(({ fields }) =>
              fields.map((key) => ({ key, label: LABELS[key], value: values[key] })),
            )}
            finishLabel="Save"
            onFinish={save}
            onSkipToForm={() => setMode('form')}
            onCancel={cancel}
          />
        ) : (
          <FullForm
            submitLabel="Save"
            readOnly={viewOnly}
            onSubmit={() => fullForm.submit(errors, Object.keys(LABELS)) && save()}
            onUseWizard={viewOnly ? undefined : () => setMode('wizard')}
            onCancel={cancel}
          >
            {STEPS.map(({ id, title, fields }) => (
              <FormSection key={id} title={title}>
                {fields.map((name) => drawField(fullForm, name))}
              </FormSection>
            ))}
          </FullForm>
        )
      }
    </EditorPanel>
  )
}
