import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { isSecurityKeyType } from '../../../keys/key-facts.ts'
import { Select } from '../../../kit/controls/Select.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import type { FormValidation } from '../../../kit/forms/form-validation.ts'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import type { EditorProps } from '../dialog-props.ts'
import { generateErrors, generateRequest, KEY_SIZES, NEW_KEY } from './generate-form.ts'
import { explainSecurityKeyError } from './security-key-errors.ts'
import { type EditorStep, SteppedEditor } from './SteppedEditor.tsx'

const TYPE_TEXTS = {
  ed25519: 'generate.typeLabel.ed25519',
  ecdsa: 'generate.typeLabel.ecdsa',
  rsa: 'generate.typeLabel.rsa',
  'sk-ed25519': 'generate.skEd25519',
  'sk-ecdsa': 'generate.skEcdsa',
} as const
const TYPES = ['ed25519', 'ecdsa', 'rsa', 'sk-ed25519', 'sk-ecdsa'] as const

export function KeyGenerateEditor({ vaultId, onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const { values, bind, change } = useDraft(NEW_KEY)
  const { label, type, comment, passphrase, pin } = values
  const errors = generateErrors(values, t)
  const sizes = KEY_SIZES[type]
  // The editor closes instead of clearing its fields: the key could otherwise be created without the typed passphrase.
  useCloseOnLock(() => (passphrase || pin) && onClose())

  const { submit, isBusy, error } = useSubmit(true, async () => {
    const key = await invoke('keys.generate', { ...generateRequest(values), vaultId }).catch(explainSecurityKeyError)
    toast({ title: t('generate.success', { label: label.trim() }), variant: 'success' })
    onSaved(key.id)
    onClose()
  })

  const drawKind = (form: FormValidation) => (
    <>
      <Field label={t('generate.type')} htmlFor={`${id}-type`} help="keygen.type" hint={t(`generate.typeHint.${type}`)}>
        <Select
          id={`${id}-type`}
          options={TYPES.map((value) => ({ value, label: t(TYPE_TEXTS[value]) }))}
          value={type}
          onValueChange={(next) => change({ type: next, bits: KEY_SIZES[next]?.usual ?? '' })}
        />
      </Field>
      {sizes && (
        <Field label={t('generate.bits')} htmlFor={`${id}-bits`} help="keygen.bits">
          <Select
            key={type}
            id={`${id}-bits`}
            options={sizes.choices.map((value) => ({ value, label: value }))}
            {...bind('bits')}
          />
        </Field>
      )}
      {isSecurityKeyType(type) && (
        <div className="flex flex-col gap-3 rounded-lg border p-3">
          <HelpText>{t('generate.skHint')}</HelpText>
          <TextField
            label={t('generate.application')}
            help="keygen.application"
            hint={t('generate.applicationHint')}
            {...bind('application')}
            {...form.field('application', errors.application)}
          />
          <div className="-mx-3">
            {(['requireTouch', 'verifyRequired', 'resident'] as const).map((name) => (
              <SwitchRow key={name} label={t(`generate.${name}`)} help={`keygen.${name}`} {...bind(name)} />
            ))}
          </div>
          {values.resident && (
            <TextField
              label={t('generate.user')}
              help="keygen.user"
              hint={t('generate.userHint')}
              {...bind('user')}
              {...form.field('user', errors.user)}
            />
          )}
          <TextField label={t('generate.pin')} help="keygen.pin" type="password" {...bind('pin')} />
        </div>
      )}
    </>
  )
  const steps: EditorStep[] = [
    {
      id: 'kind',
      section: t('generate.sectionKey'),
      title: t('generate.stepKeyTitle'),
      hint: t('generate.stepKeyHint'),
      fields: ['application', 'user'],
      render: drawKind,
    },
    {
      id: 'name',
      section: t('generate.sectionName'),
      title: t('generate.stepNameTitle'),
      hint: t('generate.stepNameHint'),
      fields: ['label'],
      render: (form) => (
        <>
          <TextField
            label={t('generate.label')}
            help="keygen.label"
            required
            autoFocus
            {...bind('label')}
            {...form.field('label', errors.label)}
          />
          <TextField label={t('generate.comment')} help="keygen.comment" {...bind('comment')} />
        </>
      ),
    },
    {
      id: 'protect',
      section: t('generate.sectionProtect'),
      title: t('generate.stepProtectTitle'),
      hint: t('generate.stepProtectHint'),
      fields: [],
      render: () => (
        <TextField
          label={t('generate.passphrase')}
          help="keygen.passphrase"
          type="password"
          autoComplete="new-password"
          {...bind('passphrase')}
        />
      ),
    },
  ]

  return (
    <SteppedEditor
      title={t('generate.title')}
      intro={t('generate.intro')}
      steps={steps}
      errors={errors}
      review={[
        { key: 'type', label: t('generate.reviewType'), value: t(TYPE_TEXTS[type]) },
        { key: 'label', label: t('generate.reviewLabel'), value: label.trim() },
        { key: 'comment', label: t('generate.reviewComment'), value: comment },
        {
          key: 'passphrase',
          label: t('generate.reviewPassphrase'),
          value: t(passphrase ? 'generate.passphraseSet' : 'generate.passphraseNone'),
        },
      ]}
      dirty={Boolean(label || comment || passphrase || pin) || type !== NEW_KEY.type}
      submitLabel={t(isBusy && isSecurityKeyType(type) ? 'generate.touchNow' : 'generate.submit')}
      onSubmit={submit}
      onClose={onClose}
      busy={isBusy}
      error={error}
    />
  )
}
