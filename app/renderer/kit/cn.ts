/** Joins class names. Nothing is resolved: a class that a caller may overrule is written with the `preset:` variant. */
export function cn(...classes: (string | false | null | undefined)[]): string {
  return classes.filter(Boolean).join(' ')
}
