/*
 * Edits a key's step-ca setup with two separate actions, loading the provisioners and saving. The
 * cleaned values, the chosen provisioner and the errors are worked out anew from the draft on each
 * render, and both actions use those results. Each action goes through start, which remembers it
 * and checks just the fields it needs before running it. The remembered action also selects whose
 * error the dialog shows.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isStepCaUrl, normalizeRootFingerprint } from '#core-model/keys/certificates'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import type { KeyDialogProps } from '../dialog-props.ts'
import { parsePrincipals } from './signing.ts'

export function StepCaSetupDialog({ keyRow: { id: keyId, stepCa: saved }, onClose }: KeyDialogProps) {
  const { t } = useTranslation(['keychain', 'forms'])
  const id = useId()
  const form = useFormValidation()
  // Begins with the saved provisioner, so an existing setup can be saved again without loading.
  // Without one, saving stays disabled until a load brings at least one entry.
  const [provisioners, setProvisioners] = useState(
    saved ? [{ name: saved.provisioner, type: saved.provisionerType }] : [],
  )
  // Starting with load keeps the principals error hidden until the first attempt to save.
  const [lastAct, setLastAct] = useState<'load' | 'save'>('load')
  const { values, bind } = useDraft({
    url: saved?.url ?? '',
    fingerprint: saved?.rootFingerprint ?? '',
    provisioner: saved?.provisioner ?? '',
    principals: saved?.principals.join(', ') ?? '',
  })
  const url = values.url.trim()
  const rootFingerprint = normalizeRootFingerprint(values.fingerprint) ?? ''
  const principals = parsePrincipals(values.principals)
  // The first entry replaces a name that is blank or no longer listed, so the select shows the
  // same provisioner that save sends.
  const chosen = provisioners.find(({ name }) => name === values.provisioner) ?? provisioners[0]
  // A false entry means that the field is fine. The URL is checked after trimming, in the form in
  // which it is sent.
  const errors = {
    url: !isStepCaUrl(url) && t('forms:errors.stepCaUrl'),
    fingerprint: !rootFingerprint && t('forms:errors.stepCaFingerprint'),
    principals: principals.length === 0 && t('forms:errors.certPrincipals'),
  }

  // The submit hook gets a plain true because start has already checked the fields.
  const load = useSubmit(true, async () => {
    const answer = await invoke('stepca.provisioners', { caUrl: url, rootFingerprint })
    // Set before the check, so an empty answer clears the old entries as well as raising the
    // error.
    setProvisioners(answer.provisioners)
    if (answer.provisioners.length === 0) throw new Error(t('stepca.noProvisioners'))
  })
  const save = useSubmit(true, async () => {
    // Covers the empty list and lets TypeScript treat the provisioner as present below.
    if (!chosen) return
    const config = { url, rootFingerprint, provisioner: chosen.name, provisionerType: chosen.type, principals }
    await invoke('stepca.setup', { keyId, config })
    onClose()
  })
  const acts = { load, save }

  // The action is recorded even if the check fails, so the principals error can appear on a
  // refused save. Loading passes just url and fingerprint, so blank principals do not hold it
  // back.
  function start(act: keyof typeof acts, fields: readonly (keyof typeof errors)[]) {
    setLastAct(act)
    if (form.submit(errors, fields)) acts[act].submit()
  }

  const options = provisioners.map(({ name, type }) => ({
    value: name,
    label: `${name} (${t(type === 'JWK' ? 'stepca.typeJwk' : 'stepca.typeOidc')})`,
  }))
  // Each button shows its own progress, but there is one place for errors. After a failed load,
  // pressing save replaces the load error with the state of the save.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('stepca.setupTitle')}
      submitLabel={t('stepca.save')}
      onSubmit={() => start('save', ['url', 'fingerprint', 'principals'])}
      submitDisabled={!chosen}
      busy={save.isBusy}
      error={acts[lastAct].error}
    >
      <TextField
        label={t('stepca.url')}
        help="stepCa.url"
        required
        autoFocus
        placeholder="https://ca.example.com"
        {...bind('url')}
        {...form.field('url', errors.url)}
      />
      <TextField
        label={t('stepca.fingerprint')}
        help="stepCa.rootFingerprint"
        required
        className="font-mono text-sm"
        {...bind('fingerprint')}
        {...form.field('fingerprint', errors.fingerprint)}
      />
      <Button className="self-start" busy={load.isBusy} onClick={() => start('load', ['url', 'fingerprint'])}>
        {t('stepca.load')}
      </Button>
      {chosen && (
        <Field label={t('stepca.provisioner')} htmlFor={id} help="stepCa.provisioner" required>
          <Select id={id} options={options} {...bind('provisioner')} value={chosen.name} />
        </Field>
      )}
      <TextField
        label={t('stepca.principals')}
        help="stepCa.principals"
        required
        placeholder="deploy"
        {...bind('principals')}
        {...form.field('principals', lastAct === 'save' && errors.principals)}
      />
    </FormDialog>
  )
}
