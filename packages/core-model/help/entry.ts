/** The help for a form field. The first five texts are displayed and translated; the others describe the field. */
export interface FieldHelpEntry {
  readonly label: string
  readonly summary: string
  /** The value that applies if nothing is set. */
  readonly default?: string
  readonly example?: string
  /** Possible problems, such as a leak or a change that cannot be undone. */
  readonly caution?: string
  /** Set if only one of the applications has the field. */
  readonly apps?: 'desktop' | 'mobile'
  /** The path of the documentation topic. */
  readonly learnMore?: string
  /** The labels of the same field in other forms. */
  readonly altLabels?: readonly string[]
  /** The labels of the stored values. */
  readonly choices?: Readonly<Record<string, string>>
}

/** The entries of one form, or of several similar ones. */
export interface FieldHelpSection<Id extends string> {
  readonly title: string
  /** Where to find the fields, as a menu path. */
  readonly where: string
  readonly entries: Readonly<Record<Id, FieldHelpEntry>>
}

export function section<Id extends string>(
  title: string,
  where: string,
  entries: Record<Id, FieldHelpEntry>,
): FieldHelpSection<Id> {
  return { title, where, entries }
}
