/*
 * Generates a key pair in three steps: kind, name and protection. All steps edit one set of form
 * values, which starts as NEW_KEY and keeps fields that are hidden at the moment. The key type
 * decides which fields are drawn, which checks run in generateErrors and which options
 * generateRequest sends, so these three places must agree. After the main process has created the
 * key, the editor reports its id to the caller and closes.
 */
import type { TFunction } from 'i18next'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokePayload } from '#contract/ipc/invoke'
import { utf8 } from '#core-model/bytes'
import { invoke } from '../../../bridge.ts'
import { isSecurityKeyType } from '../../../keys/key-facts.ts'
import { Select } from '../../../kit/controls/Select.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateKeyGenerate } from '../../../validation/forms.ts'
import type { EditorProps } from '../dialog-props.ts'
import { explainSecurityKeyError } from './security-key-errors.ts'
import { type EditorStep, SteppedEditor } from './SteppedEditor.tsx'

/**
 * Translation keys for the type names, used by the type choice and by the review. A type listed in
 * TYPES needs an entry here.
 */
const TYPE_TEXTS = {
  ed25519: 'generate.typeLabel.ed25519',
  ecdsa: 'generate.typeLabel.ecdsa',
  rsa: 'generate.typeLabel.rsa',
  'sk-ed25519': 'generate.skEd25519',
  'sk-ecdsa': 'generate.skEcdsa',
} as const
/**
 * The order here is the order of the choices in the type field.
 */
const TYPES = ['ed25519', 'ecdsa', 'rsa', 'sk-ed25519', 'sk-ecdsa'] as const

export function KeyGenerateEditor({ vaultId, vaultField, onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const form = useForm({
    values: NEW_KEY,
    validate: (values) => generateErrors(values, t),
    secrets: ['passphrase', 'pin'],
    async submit(values) {
      // A failure goes through explainSecurityKeyError first. The toast, onSaved and onClose
      // depend on the returned key, so they must stay after the await.
      const key = await invoke('keys.generate', { ...generateRequest(values), vaultId }).catch(explainSecurityKeyError)
      toast({ title: t('generate.success', { label: values.label.trim() }), variant: 'success' })
      onSaved(key.id)
      onClose()
    },
  })
  const { label, type, comment, passphrase, resident } = form.values
  // Undefined for types without a choice of size, such as ed25519, which hides the size field.
  const sizes = KEY_SIZES[type]

  // Changing the type also resets the size and the PIN: rsa sets "4096", and going back to ed25519
  // sets an empty size. Without this, a size such as "4096" could be carried over to ecdsa, which
  // does not offer it. The size field is keyed by type, so it is mounted anew for each type. The
  // other security key options survive a change of type.
  const drawKind = () => (
    <>
      <Field label={t('generate.type')} htmlFor={`${id}-type`} help="keygen.type" hint={t(`generate.typeHint.${type}`)}>
        <Select
          id={`${id}-type`}
          options={TYPES.map((value) => ({ value, label: t(TYPE_TEXTS[value]) }))}
          value={type}
          onValueChange={(next) => form.change({ type: next, bits: KEY_SIZES[next]?.usual ?? '', pin: '' })}
        />
      </Field>
      {sizes && (
        <Field label={t('generate.bits')} htmlFor={`${id}-bits`} help="keygen.bits">
          <Select
            key={type}
            id={`${id}-bits`}
            options={sizes.choices.map((value) => ({ value, label: value }))}
            {...form.bind('bits')}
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
            {...form.field('application')}
          />
          <div className="-mx-3">
            {(['requireTouch', 'verifyRequired', 'resident'] as const).map((name) => (
              <SwitchRow key={name} label={t(`generate.${name}`)} help={`keygen.${name}`} {...form.bind(name)} />
            ))}
          </div>
          {resident && (
            <TextField
              label={t('generate.user')}
              help="keygen.user"
              hint={t('generate.userHint')}
              {...form.field('user')}
            />
          )}
          <TextField label={t('generate.pin')} help="keygen.pin" type="password" {...form.field('pin')} />
        </div>
      )}
    </>
  )
  // The fields of a step name inputs that its own render draws. An input moved to another step
  // should take its name along.
  const steps: EditorStep[] = [
    {
      id: 'kind',
      section: t('generate.sectionKey'),
      title: t('generate.stepKeyTitle'),
      hint: t('generate.stepKeyHint'),
      fields: ['application', 'user', 'pin'],
      render: drawKind,
    },
    {
      id: 'name',
      section: t('generate.sectionName'),
      title: t('generate.stepNameTitle'),
      hint: t('generate.stepNameHint'),
      fields: ['label'],
      // The vault field comes ready-made from the caller, and its choice arrives as vaultId, so it
      // is not among the form values.
      render: () => (
        <>
          <TextField label={t('generate.label')} help="keygen.label" required autoFocus {...form.field('label')} />
          <TextField label={t('generate.comment')} help="keygen.comment" {...form.field('comment')} />
          {vaultField}
        </>
      ),
    },
    {
      id: 'protect',
      section: t('generate.sectionProtect'),
      title: t('generate.stepProtectTitle'),
      hint: t('generate.stepProtectHint'),
      fields: ['passphrase'],
      // The passphrase is optional: generateErrors gives no error for it, and an empty one is left
      // out of the request.
      render: () => (
        <TextField
          label={t('generate.passphrase')}
          help="keygen.passphrase"
          type="password"
          autoComplete="new-password"
          {...form.field('passphrase')}
        />
      ),
    },
  ]

  // The review only says whether a passphrase is set and does not show it. While a security key
  // type is being generated, the submit label asks for a touch, because the request may be waiting
  // for the person.
  return (
    <SteppedEditor
      title={t('generate.title')}
      intro={t('generate.intro')}
      steps={steps}
      form={form}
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
      submitLabel={t(form.isBusy && isSecurityKeyType(type) ? 'generate.touchNow' : 'generate.submit')}
      onClose={onClose}
    />
  )
}

type GenerateType = InvokePayload<'keys.generate'>['type']

/**
 * The size is text because the choice field works with strings; generateRequest turns it into a
 * number.
 */
interface GenerateValues {
  label: string
  type: GenerateType
  bits: string
  comment: string
  passphrase: string
  application: string
  requireTouch: boolean
  verifyRequired: boolean
  resident: boolean
  user: string
  pin: string
}

/**
 * The empty size fits the default type, which has no sizes. A default of rsa or ecdsa would need a
 * size here too, since Number('') is 0 and the reset in the type field runs only on a change.
 */
const NEW_KEY: GenerateValues = {
  label: '',
  type: 'ed25519',
  bits: '',
  comment: '',
  passphrase: '',
  application: 'ssh:',
  requireTouch: true,
  verifyRequired: false,
  resident: false,
  user: '',
  pin: '',
}

/**
 * An entry here both shows the size field and puts bits into the request. The usual size must be
 * one of the choices, as it becomes the selected value.
 */
const KEY_SIZES: Partial<Record<GenerateType, { choices: string[]; usual: string }>> = {
  rsa: { choices: ['2048', '3072', '4096'], usual: '4096' },
  ecdsa: { choices: ['256', '384', '521'], usual: '256' },
}

/**
 * Counted in UTF-8 bytes, not characters: 17 times "é" is 34 bytes and too long, while 32 plain
 * ASCII letters fit.
 */
const USER_MAX_BYTES = 32

/**
 * The application and the user are checked only when they are in use, so a bad value in a hidden
 * field cannot block an ordinary key. The application needs the prefix and no spaces: "ssh:" and
 * "ssh:work" pass, "work" and "ssh:my key" do not.
 */
function generateErrors(values: GenerateValues, t: TFunction<'keychain'>) {
  const isOnDevice = isSecurityKeyType(values.type)
  return {
    application: isOnDevice && !/^ssh:\S*$/.test(values.application) && t('generate.applicationInvalid'),
    user: isOnDevice && values.resident && utf8(values.user).length > USER_MAX_BYTES && t('generate.userTooLong'),
    label: errorText(validateKeyGenerate(values).label),
  }
}

/** Sends only the options of the chosen key type; hidden fields keep their values. */
function generateRequest(values: GenerateValues): InvokePayload<'keys.generate'> {
  const { label, type, bits, comment, passphrase, application, requireTouch, verifyRequired, resident, user, pin } =
    values
  // Spreading false, undefined or an empty string adds nothing, so unset options are absent from
  // the request. An rsa key with "4096" sends bits: 4096, and an ed25519 key sends no bits. The
  // touch switch is inverted, because the request asks for the exception. The user is sent only
  // for a resident key, even if text remains from before the switch was turned off.
  return {
    label: label.trim(),
    type,
    ...(KEY_SIZES[type] && { bits: Number(bits) }),
    ...(comment && { comment }),
    ...(passphrase && { passphrase }),
    ...(isSecurityKeyType(type) && {
      application,
      noTouchRequired: !requireTouch,
      verifyRequired,
      ...(resident && { resident, ...(user && { user }) }),
      ...(pin && { pin }),
    }),
  }
}
