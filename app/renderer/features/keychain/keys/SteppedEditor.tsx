import { useState } from 'react'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { EditorPanel } from '../../../kit/forms/EditorPanel.tsx'
import { useDefaultFormMode } from '../../../kit/forms/form-mode.ts'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormSection } from '../../../kit/forms/FormSection.tsx'
import { FullForm } from '../../../kit/forms/FullForm.tsx'
import { type WizardProps, type WizardStep, Wizard } from '../../../kit/forms/Wizard.tsx'

/** A step of the wizard, which is also a section of the full form. */
export type EditorStep = WizardStep & { section: string }

interface SteppedEditorProps extends Pick<WizardProps, 'errors' | 'review' | 'error' | 'busy'> {
  title: string
  intro: string
  steps: readonly EditorStep[]
  dirty: boolean
  submitLabel: string
  onSubmit: () => void
  onClose: () => void
}

/** Shows the same fields as a full form or as a wizard. */
export function SteppedEditor({
  title,
  intro,
  steps,
  errors,
  review,
  dirty,
  submitLabel,
  onSubmit,
  onClose,
  ...state
}: SteppedEditorProps) {
  const [mode, setMode] = useState(useDefaultFormMode())
  const form = useFormValidation()
  const order = steps.flatMap(({ fields }) => fields)
  return (
    <EditorPanel open onOpenChange={onClose} title={title} dirty={dirty}>
      {(cancel) =>
        mode === 'wizard' ? (
          <Wizard
            {...state}
            steps={steps}
            errors={errors}
            review={review}
            finishLabel={submitLabel}
            onFinish={onSubmit}
            onSkipToForm={() => setMode('form')}
            onCancel={cancel}
          />
        ) : (
          <FullForm
            {...state}
            submitLabel={submitLabel}
            onSubmit={() => form.submit(errors, order) && onSubmit()}
            onUseWizard={() => setMode('wizard')}
            onCancel={cancel}
          >
            <HelpText>{intro}</HelpText>
            {steps.map(({ id, section, render }) => (
              <FormSection key={id} title={section}>
                {render(form)}
              </FormSection>
            ))}
          </FullForm>
        )
      }
    </EditorPanel>
  )
}
