import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { NOTIFY_TRIGGERS, normalizeTriggers } from '#core-model/notifications/notifications'
import { Chip } from '../../../../kit/controls/Chip.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { captionClass } from '../../../../kit/styles.ts'
import { ChainField } from './ChainField.tsx'
import { useConfigField } from './context.ts'
import { EnvField } from './EnvField.tsx'
import { SCALAR_FIELDS } from './fields.ts'
import { IdRefField } from './IdRefField.tsx'
import { ProxyField } from './ProxyField.tsx'
import { ScalarField } from './ScalarField.tsx'

export function AdvancedFields() {
  return (
    <>
      <Subgroup section="startup">
        <IdRefField fieldKey="startupSnippetId" />
      </Subgroup>
      <Subgroup section="network">
        <ProxyField />
        <ChainField />
        <EnvField />
      </Subgroup>
      <Subgroup section="ssh" />
      <Subgroup section="terminal" />
      <Subgroup section="telnet" />
      <Subgroup section="mosh" />
      <Subgroup section="wake" />
      <Subgroup section="misc" />
      <NotifyField />
    </>
  )
}

/** A subgroup of fields: `children` first, then the section's single-value fields. */
function Subgroup({ section, children }: { section: keyof typeof SCALAR_FIELDS; children?: ReactNode }) {
  const { t } = useTranslation('hosts')
  const title = t(`editor.sections.${section}`)
  return (
    <div
      role="group"
      aria-label={title}
      className="flex flex-col gap-3 border-t pt-3 not-last:pb-1 first:border-0 first:pt-0"
    >
      <p aria-hidden className={captionClass}>
        {title}
      </p>
      {children}
      {SCALAR_FIELDS[section].map((field) => (
        <ScalarField key={field.key} field={field} />
      ))}
    </div>
  )
}

function NotifyField() {
  const { t } = useTranslation('hosts')
  const { own, inherited, set, frame } = useConfigField('notify')
  const inForce = normalizeTriggers(own ?? inherited)
  return (
    <Field {...frame} hint={t('editor.notify.hint')}>
      <div role="group" aria-label={frame.label} className="flex flex-wrap gap-1.5">
        {NOTIFY_TRIGGERS.map((trigger) => (
          <Chip
            key={trigger}
            selected={inForce.includes(trigger)}
            onClick={() => set(NOTIFY_TRIGGERS.filter((other) => inForce.includes(other) !== (other === trigger)))}
          >
            {t(`editor.notify.${trigger}`)}
          </Chip>
        ))}
      </div>
    </Field>
  )
}
