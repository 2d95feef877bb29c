/** What the tip beside a field says. The first five are shown and translated; the rest describes the field. */
export interface FieldHelpEntry {
  readonly label: string
  readonly summary: string
  /** What applies while nothing is set. */
  readonly default?: string
  readonly example?: string
  /** What can go wrong, leak or not be undone. */
  readonly caution?: string
  /** The only app that has the field. */
  readonly apps?: 'desktop' | 'mobile'
  /** The path of the documentation topic. */
  readonly learnMore?: string
  /** What other forms call the same field. */
  readonly altLabels?: readonly string[]
  /** Each stored value with the words that name it. */
  readonly choices?: Readonly<Record<string, string>>
}

/** The entries of one form, or of a family of forms. */
export interface FieldHelpSection<Id extends string> {
  readonly title: string
  /** The way to the fields, as a menu path. */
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
