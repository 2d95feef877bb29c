/*
 * Shows the host editor as a series of steps followed by a review of what was entered. The form
 * state, errors and saving all come from the editing object, so this component keeps no state of
 * its own. The review is worked out again on each render and mixes typed values with effective
 * ones, which can come from the group.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { labelled } from '../../../../format/labelled.ts'
import { Wizard, type WizardProps, type WizardStep } from '../../../../kit/forms/Wizard.tsx'
import { useTags } from '../../../../state/entities.ts'
import { AdvancedFields } from '../config/AdvancedFields.tsx'
import { ConfigEditProvider } from '../config/context.ts'
import { advancedHasContent } from '../config/draft.ts'
import { ADVANCED_FIELDS } from '../config/fields.ts'
import { SignInFields } from '../config/SignInFields.tsx'
import { shownTagNames } from './draft.ts'
import type { HostEditing } from './editing.ts'
import { AddressFields, OrganiseFields } from './HostFields.tsx'

export interface HostWizardProps extends Pick<WizardProps, 'reviewExtra' | 'onSkipToForm' | 'onCancel'> {
  editing: HostEditing
}

export function HostWizard({ editing, ...wizard }: HostWizardProps) {
  const { t } = useTranslation('hosts')
  const { draft, effective, records } = editing
  // Until the tags have loaded the list is empty, and the review leaves out tags that are known
  // only by id.
  const { data: tags = [] } = useTags(records.vaultId)

  // The id also selects the texts: 'auth' reads wizard.authTitle and wizard.authHint. A new id
  // needs both translations.
  const step = (
    id: 'address' | 'auth' | 'organise' | 'advanced',
    fields: readonly string[],
    content: ReactNode,
  ): WizardStep => ({
    id,
    title: t(`wizard.${id}Title`),
    hint: t(`wizard.${id}Hint`),
    fields,
    // The form given by the wizard comes last, so the fields in the step use it even if the
    // editing object has one too.
    render: (form) => <ConfigEditProvider value={{ ...editing, form }}>{content}</ConfigEditProvider>,
  })

  const identity = records.identities.get(draft.config.identityId ?? '')
  // A password is shown only as the name of its field, never as its value. Missing parts are
  // dropped before joining, so a user name and a key alone give "name · key" without an empty gap.
  const signIn = [
    effective.effectiveUsername.value,
    draft.config.password && t('editor.fields.password'),
    identity && labelled(t('editor.fields.identityId'), identity.label),
    records.keys.get(effective.effectiveKeyId.value ?? '')?.label,
  ]
  // Each label also serves as the key of its row, so no two rows may have the same label.
  const review: [label: string, value: string][] = [
    [t('editor.label'), draft.label.trim()],
    [t('editor.address'), draft.address.trim()],
    [t('editor.fields.sshPort'), String(effective.sshPort.value ?? '')],
    [t('wizard.sectionAuth'), signIn.filter(Boolean).join(' · ')],
    [t('editor.group'), records.groups.get(draft.parentGroupId ?? '')?.name ?? t('editor.noGroup')],
    [t('editor.tags'), shownTagNames(draft, tags).join(', ')],
    [t('wizard.advancedTitle'), advancedHasContent(draft) ? t('wizard.advancedSummary') : ''],
  ]

  return (
    <Wizard
      {...wizard}
      steps={[
        step('address', ['label', 'address', 'sshPort'], <AddressFields editing={editing} />),
        step('auth', ['username'], <SignInFields />),
        step('organise', [], <OrganiseFields editing={editing} />),
        step('advanced', ADVANCED_FIELDS, <AdvancedFields />),
      ]}
      review={review.map(([label, value]) => ({ key: label, label, value }))}
      errors={editing.errors}
      finishLabel={t('editor.save')}
      onFinish={editing.submit}
      error={editing.error}
      busy={editing.isBusy}
    />
  )
}
