/** The help for a form field. The first five texts are displayed and translated; the others describe the field. */
export interface FieldHelpEntry {
  /** A setting has none: its row is named by the window's texts. */
  readonly label?: string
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

type Named = FieldHelpEntry & { readonly label: string }
type Unnamed = FieldHelpEntry & { readonly label?: never }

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
  entries: { [Key in Id]: Key extends `settings.${string}` ? Unnamed : Named },
): FieldHelpSection<Id> {
  return { title, where, entries }
}
