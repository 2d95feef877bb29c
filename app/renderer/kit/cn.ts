/** Joins class names without resolving conflicts: use the `preset:` variant for classes that a caller may override. */
export function cn(...classes: (string | false | null | undefined)[]): string {
  return classes.filter(Boolean).join(' ')
}
