import { Fragment, type ReactNode } from 'react'
import { fieldsIn, type OwnIn, type Section } from './fields.ts'
import { ScalarField } from './ScalarField.tsx'

export interface SettingFieldsProps<Place extends Section> {
  section: Place
  /** The components of the fields that need their own. */
  own: Readonly<Record<OwnIn<Place>, ReactNode>>
}

/** All fields of a section. */
export function SettingFields<Place extends Section>({ section, own }: SettingFieldsProps<Place>) {
  const components = new Map<string, ReactNode>(Object.entries(own))
  return fieldsIn(section).map((field) =>
    field.kind === 'own' ? (
      <Fragment key={field.key}>{components.get(field.key)}</Fragment>
    ) : (
      <ScalarField key={field.key} field={field} />
    ),
  )
}
