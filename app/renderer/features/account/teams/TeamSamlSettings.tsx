/*
 * Shows a team's SAML sign-in as a settings row, and sets it up, edits or removes it through two
 * dialogs. The row reads its state with `samlQuery`. Saving and removing both answer with the new
 * state, which `take` writes to that same cache entry, so the row follows from the answer itself.
 * The edit dialog works on a draft from `draftOf`, checks it with `errorsOf` and turns it into a
 * request with `bodyOf`. Metadata XML in the draft decides between two ways to describe the
 * provider: if there is some, the fields filled in by hand are neither demanded nor sent.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState, useId } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import type { TeamSamlView, TeamView, PutTeamSamlBody } from '#contract/api/teams'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Disclosure } from '../../../kit/controls/Disclosure.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { CodeBlock } from '../../../kit/display/CodeBlock.tsx'
import { SectionHeader } from '../../../kit/display/SectionHeader.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field, type FieldProps } from '../../../kit/forms/Field.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { SettingsGroup } from '../../../kit/forms/SettingsGroup.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { rowClass } from '../../../kit/styles.ts'
import { errorText } from '../../../validation/error-text.ts'
import { errorIf, type FieldError, isBlank, validateSsoOrganization } from '../../../validation/fields.ts'
import { samlQuery } from './team-queries.ts'

/** The owner's row: whether members sign in through an identity provider of the team. */
export function TeamSamlSettings({ team: { id: teamId } }: { team: TeamView }) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  const query = samlQuery(teamId)
  // Undefined until the first load has succeeded. The edit button stays disabled until then,
  // because the dialog builds its draft from this data.
  const { data: saml } = useQuery(query)
  // One state serves both dialogs, so at most one is open. Undefined means neither.
  const [open, setOpen] = useState<'edit' | 'remove'>()
  const close = () => setOpen(undefined)
  const config = saml?.config

  /** Shows the state that the server has returned. */
  function take(answer: TeamSamlView, done: string) {
    // The key is the one `useQuery` reads above, so `config`, the badge and the buttons all change
    // with this one write.
    client.setQueryData(query.queryKey, answer)
    close()
    toast({ title: done, variant: 'success' })
  }
  // If the call rejects, `take` is never reached: the cache keeps the old state and the
  // confirmation isn't closed from here.
  const { submit: remove, isBusy } = useSubmit(true, () =>
    attempt(async () => take(await invoke('teams.saml.remove', { teamId }), t('saml.removed'))),
  )

  return (
    <div {...helpScope} className={rowClass}>
      <RowText
        label={t('saml.row')}
        help="teams.saml"
        description={
          <span className="flex flex-wrap items-center gap-2">
            {config ? t('saml.on', { organization: config.organization }) : t('saml.off')}
            {config?.requireSso && <Badge tone="warning">{t('saml.requiredBadge')}</Badge>}
          </span>
        }
      />
      <div className="flex gap-1.5">
        {config && (
          <Button size="sm" variant="caution" onClick={() => setOpen('remove')}>
            {t('saml.remove')}
          </Button>
        )}
        <Button size="sm" disabled={!saml} onClick={() => setOpen('edit')}>
          {t(config ? 'saml.edit' : 'saml.setUp')}
        </Button>
      </div>
      {open === 'edit' && saml && (
        <TeamSamlDialog
          teamId={teamId}
          saml={saml}
          onClose={close}
          onSaved={(answer) => take(answer, t('saml.saved'))}
        />
      )}
      <ConfirmDialog
        open={open === 'remove'}
        destructive
        title={t('saml.removeTitle')}
        description={t('saml.removeDescription')}
        confirmLabel={t('saml.remove')}
        busy={isBusy}
        onConfirm={remove}
        onCancel={close}
      />
    </div>
  )
}

const SAMPLE_ORGANIZATION = 'acme'
/**
 * Only a placeholder that shows the expected form of a certificate. Input isn't compared with it.
 */
const CERTIFICATE_HEADER = '-----BEGIN CERTIFICATE-----'

/**
 * The dialog doesn't close itself after saving. It hands the server's answer to `onSaved`, and the
 * caller has to close it there, as `take` does.
 */
interface TeamSamlDialogProps {
  teamId: string
  saml: TeamSamlView
  onClose: () => void
  onSaved: (saml: TeamSamlView) => void
}

/** Configures the team's identity provider, and shows what to enter at the provider. */
function TeamSamlDialog({ teamId, saml: { config, serviceProvider }, onClose, onSaved }: TeamSamlDialogProps) {
  const { t } = useTranslation('account')
  const urlId = useId()
  const form = useFormValidation()
  const { values, isChanged, change, bind } = useDraft(draftOf(config))
  // Starts open for a provider that was stored without a metadata URL, so that its values are in
  // view. It starts closed if there is no configuration yet or if a URL is stored.
  const [isManualOpen, setManualOpen] = useState(config !== null && !config.metadataUrl)
  // Fetching and saving demand different things: only a fetch needs the metadata URL. The last act
  // therefore selects the rules for the errors on screen, and also whose request error the dialog
  // shows.
  const [lastAct, setLastAct] = useState<'fetch' | 'save'>('save')
  const errors = errorsOf(values, lastAct === 'fetch')
  const isByHand = !hasMetadata(values)
  const shown = (name: keyof typeof errors) => form.field(name, errors[name])

  // Both hooks run on every render in the same order, as React requires. `start` and the dialog's
  // error then pick one of them by name.
  const acts = {
    fetch: useSubmit(true, async () => {
      // The XML only enters the draft here; it is sent with the other fields on saving. Once it is
      // there, `isByHand` turns false and the entity id, sign-on URL and certificate are no longer
      // required.
      const { xml } = await invoke('teams.saml.fetchMetadata', { url: values.metadataUrl.trim() })
      change({ metadataXml: xml })
      toast({ title: t('saml.fetched'), variant: 'success' })
    }),
    save: useSubmit(true, async () => onSaved(await invoke('teams.saml.set', { teamId, ...bodyOf(values) }))),
  }
  function start(act: keyof typeof acts, fields: readonly string[]) {
    setLastAct(act)
    // The errors are worked out again for `act`, because `setLastAct` takes effect only with the
    // next render. After a save, `errors` would still accept an empty metadata URL when the fetch
    // button is pressed.
    if (form.submit(errorsOf(values, act === 'fetch'), fields)) acts[act].submit()
  }
  // A plain `setManualOpen` would render only after this function had returned, so `flushSync`
  // makes React commit the opened section first. With metadata in the draft the section stays as
  // it is, since none of its fields can have an error then.
  function save() {
    // The fields must be rendered before an error can be shown on one of them.
    if (isByHand) flushSync(() => setManualOpen(true))
    // `errorsOf` returns its keys even where the value is undefined, so this names all the checked
    // fields, in the order in which they stand in the form.
    start('save', Object.keys(errors))
  }

  return (
    <FormDialog
      open
      size="lg"
      dirty={isChanged}
      onOpenChange={onClose}
      title={t('saml.title')}
      description={t('saml.description')}
      submitLabel={t('saml.save')}
      busy={acts.save.isBusy}
      error={acts[lastAct].error}
      onSubmit={save}
    >
      <ServiceProvider values={serviceProvider} />
      <TextField
        label={t('saml.organization')}
        help="teams.samlOrganization"
        hint={t('saml.organizationHint')}
        placeholder={SAMPLE_ORGANIZATION}
        required
        value={values.organization}
        onValueChange={(text) => change({ organization: text.toLowerCase() })}
        {...shown('organization')}
      />
      <Field label={t('saml.metadataUrl')} htmlFor={urlId} help="teams.samlMetadataUrl" {...shown('metadataUrl')}>
        <div className="flex gap-2">
          <Input
            id={urlId}
            type="url"
            autoComplete="off"
            value={values.metadataUrl}
            onChange={({ target }) => change({ metadataUrl: target.value })}
          />
          <Button busy={acts.fetch.isBusy} onClick={() => start('fetch', ['metadataUrl'])}>
            {t('saml.fetch')}
          </Button>
        </div>
      </Field>
      <AreaField
        label={t('saml.metadataXml')}
        help="teams.samlMetadataXml"
        hint={config && isByHand && t('saml.metadataKeepHint')}
        rows={4}
        {...bind('metadataXml')}
      />
      <Disclosure title={t('saml.manual')} open={isManualOpen} onOpenChange={setManualOpen}>
        <TextField
          label={t('saml.entityId')}
          help="teams.samlEntityId"
          required={isByHand}
          {...bind('idpEntityId')}
          {...shown('idpEntityId')}
        />
        <TextField
          type="url"
          label={t('saml.ssoUrl')}
          help="teams.samlSsoUrl"
          required={isByHand}
          {...bind('idpSsoUrl')}
          {...shown('idpSsoUrl')}
        />
        <AreaField
          label={t('saml.cert')}
          help="teams.samlCert"
          placeholder={CERTIFICATE_HEADER}
          required={isByHand}
          rows={4}
          {...bind('cert')}
          {...shown('cert')}
        />
        <AreaField label={t('saml.cert2')} help="teams.samlCert2" rows={3} {...bind('cert2')} />
      </Disclosure>
      <TextField
        label={t('saml.emailAttribute')}
        help="teams.samlEmailAttribute"
        hint={t('saml.emailAttributeHint')}
        {...bind('emailAttribute')}
      />
      <TextField
        label={t('saml.nameAttribute')}
        help="teams.samlNameAttribute"
        hint={t('saml.nameAttributeHint')}
        {...bind('nameAttribute')}
      />
      <SettingsGroup>
        <SwitchRow
          label={t('saml.require')}
          help="teams.samlRequire"
          description={t('saml.requireHint')}
          {...bind('requireSso')}
        />
      </SettingsGroup>
    </FormDialog>
  )
}

function ServiceProvider({ values }: { values: TeamSamlView['serviceProvider'] }) {
  const { t } = useTranslation('account')
  // `as const` keeps each pair a tuple, so that label and value can be taken apart with their own
  // types. The labels are also the React keys and must differ from each other.
  const shown = [
    [t('saml.spEntityId'), values.entityId],
    [t('saml.spAcsUrl'), values.acsUrl],
    [t('saml.spMetadataUrl'), values.metadataUrl],
  ] as const
  return (
    <section className="flex flex-col gap-3">
      <SectionHeader title={t('saml.spTitle')} description={t('saml.spHint')} />
      {shown.map(([label, value]) => (
        <div key={label} className="flex flex-col gap-1.5">
          <span className="text-sm font-medium">{label}</span>
          <CodeBlock>{value}</CodeBlock>
        </div>
      ))}
    </section>
  )
}

/**
 * The id is made inside `AreaField` and the text area is its only child, so callers can pass
 * neither.
 */
interface AreaFieldProps extends Omit<FieldProps, 'htmlFor' | 'children'> {
  value: string
  onValueChange: (text: string) => void
  rows: number
  placeholder?: string
}

/**
 * Props that aren't meant for the text area go on to `Field`. That is how the hint and the error
 * props from `shown` get there.
 */
function AreaField({ value, onValueChange, rows, placeholder, ...field }: AreaFieldProps) {
  const id = useId()
  return (
    <Field htmlFor={id} {...field}>
      <Textarea
        id={id}
        rows={rows}
        className="min-h-0 font-mono text-sm"
        placeholder={placeholder}
        value={value}
        onChange={({ target }) => onValueChange(target.value)}
      />
    </Field>
  )
}

/**
 * Taken from the return type of `draftOf`, so a field added there is known to `errorsOf` and
 * `bodyOf` without a second declaration.
 */
type SamlDraft = ReturnType<typeof draftOf>

/**
 * Absent values become empty strings, so the inputs are controlled from the start. `metadataXml`
 * begins empty even for a stored provider: an untouched edit therefore counts as filled in by
 * hand, and saving it sends the stored entity id, sign-on URL and certificates again.
 */
function draftOf(config: TeamSamlView['config']) {
  // The form has room for two certificates. With one stored, `cert2` becomes an empty string,
  // which `bodyOf` drops again on saving.
  const [cert = '', cert2 = ''] = config?.idpCerts ?? []
  return {
    organization: config?.organization ?? '',
    metadataUrl: config?.metadataUrl ?? '',
    metadataXml: '',
    idpEntityId: config?.idpEntityId ?? '',
    idpSsoUrl: config?.idpSsoUrl ?? '',
    cert,
    cert2,
    emailAttribute: config?.emailAttribute ?? '',
    nameAttribute: config?.nameAttribute ?? '',
    requireSso: config?.requireSso ?? false,
  }
}

/** Metadata replaces the fields that are otherwise filled in by hand. */
const hasMetadata = ({ metadataXml }: SamlDraft): boolean => !isBlank(metadataXml)

/** In the order of the fields. */
function errorsOf(draft: SamlDraft, isFetching: boolean) {
  const isByHand = !hasMetadata(draft)
  // Gives no error while the draft has metadata, because `bodyOf` then leaves these fields out of
  // the request.
  const missing = (text: string) => errorText(errorIf(isByHand && isBlank(text), 'forms:errors.samlFieldRequired'))
  return {
    organization: errorText(validateSsoOrganization(draft.organization)),
    metadataUrl: errorText(urlError(draft.metadataUrl, isFetching)),
    idpEntityId: missing(draft.idpEntityId),
    idpSsoUrl: isByHand ? errorText(urlError(draft.idpSsoUrl, true)) : undefined,
    cert: missing(draft.cert),
  }
}

/**
 * Blank text is an error only where a URL is required. `URL.parse` returns null for unreadable
 * text instead of throwing, so the protocol is undefined and the last check fails. Text without a
 * scheme ends that way, while an `ftp:` URL parses but fails on its protocol.
 */
function urlError(text: string, isRequired: boolean): FieldError {
  if (isBlank(text)) return errorIf(isRequired, 'forms:errors.samlFieldRequired')
  const protocol = URL.parse(text.trim())?.protocol
  return errorIf(protocol !== 'https:' && protocol !== 'http:', 'forms:errors.urlInvalid')
}

function bodyOf(draft: SamlDraft): PutTeamSamlBody {
  // The request describes the provider either by metadata or by single fields, never by both, even
  // if the draft holds both. A blank certificate trims to an empty string, which `|| []` turns
  // into an empty array that `flatMap` removes: 'A' and ' ' become `['A']`.
  const provider = hasMetadata(draft)
    ? { metadataXml: draft.metadataXml }
    : {
        idpEntityId: draft.idpEntityId.trim(),
        idpSsoUrl: draft.idpSsoUrl.trim(),
        idpCerts: [draft.cert, draft.cert2].flatMap((cert) => cert.trim() || []),
      }
  // Optional texts are sent as null when blank, so emptying a field in the form is passed on as
  // having no value.
  return {
    ...provider,
    organization: draft.organization.trim(),
    metadataUrl: draft.metadataUrl.trim() || null,
    emailAttribute: draft.emailAttribute.trim() || null,
    nameAttribute: draft.nameAttribute.trim() || null,
    requireSso: draft.requireSso,
  }
}
