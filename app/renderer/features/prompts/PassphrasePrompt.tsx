/*
 * Asks for the passphrase of a key and whether to remember it. The typed text and the checkbox
 * live in local state until the form is submitted, then go out together in one response; refusing
 * sends `cancel: true` instead. A repeated attempt shows an error above the field.
 */
import { use, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PromptProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Checkbox } from '../../kit/controls/Checkbox.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { Form } from '../../kit/forms/Form.tsx'
import { Input } from '../../kit/controls/Input.tsx'
import { takesKeys } from '../../kit/layers/focus.ts'
import { PlaceContext, Question } from './Question.tsx'
import { hopName } from './wording.ts'

export function PassphrasePrompt({ prompt: { payload }, respond }: PromptProps<'passphrase'>) {
  const { t } = useTranslation('prompts')
  // The submit button sits in the footer of `Question`, outside the form, so it reaches the form
  // through this id. The field's own id is derived from it.
  const id = useId()
  // The attempt number is added as a description only in the dialog; the error text shows in both
  // places.
  const isDialog = use(PlaceContext) === null
  const [passphrase, setPassphrase] = useState('')
  const [remember, setRemember] = useState(false)
  const { keyLabel: key, hopLabel, jump, attempt } = payload

  // Names as much as is known: key "work" with hop "web" uses both, a key alone drops the host,
  // and no key gives the general title.
  function title(): string {
    if (!key) return t('passphrase.title')
    if (!hopLabel) return t('passphrase.titleKey', { key })
    return t('passphrase.titleKeyHost', { key, host: hopName(hopLabel, jump) })
  }

  function submit(): void {
    respond({ passphrase, remember })
  }

  return (
    <Question
      title={title()}
      description={isDialog && attempt > 1 && t('passphrase.attempt', { attempt })}
      onRefuse={() => respond({ cancel: true })}
      buttons={
        <Button type="submit" form={id} variant="primary">
          {t('passphrase.submit')}
        </Button>
      }
    >
      <Form id={id} onSubmit={submit} className="flex flex-col gap-4">
        {attempt > 1 && <ErrorText>{t('passphrase.wrong')}</ErrorText>}
        <Field label={t('passphrase.label')} htmlFor={`${id}-text`} help="prompt.passphrase">
          <Input
            id={`${id}-text`}
            type="password"
            {...takesKeys}
            value={passphrase}
            onChange={(event) => setPassphrase(event.target.value)}
          />
        </Field>
        <Checkbox
          label={t('passphrase.remember')}
          help="prompt.rememberPassphrase"
          checked={remember}
          onCheckedChange={setRemember}
        />
      </Form>
    </Question>
  )
}
