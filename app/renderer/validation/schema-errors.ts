import type { z } from 'zod'
import { i18n } from '../i18n/i18n.ts'

/**
 * Completes the errors of a form by what the record's schema refuses, so that the main process accepts whatever the form
 * accepts. `errors` names every field, because an error elsewhere could not be shown.
 */
export function withSchemaErrors<Errors extends Partial<Record<string, unknown>>>(
  errors: Errors,
  schema: z.ZodType,
  record: unknown,
): Errors {
  const issues = schema.safeParse(record).error?.issues ?? []
  const missing = issues.flatMap((issue) => {
    const name = fieldOf(issue.path)
    return Object.hasOwn(errors, name) && !errors[name] ? [[name, textOf(issue)]] : []
  })
  return { ...errors, ...Object.fromEntries(missing) }
}

/** The settings of hosts and groups have a field each, and those of a proxy begin with its name. */
function fieldOf([name, ...inner]: readonly PropertyKey[]): string {
  if (name === 'config' || name === 'cloudSync') return fieldOf(inner)
  const part = name === 'proxy' && inner[0] ? String(inner[0]) : ''
  return String(name) + part.charAt(0).toUpperCase() + part.slice(1)
}

function textOf(issue: z.core.$ZodIssue): string {
  if (issue.code !== 'too_big') return i18n.t('forms:errors.notAccepted')
  const max = Number(issue.maximum).toLocaleString(i18n.language)
  return i18n.t(issue.origin === 'string' ? 'forms:errors.textTooLong' : 'forms:errors.tooMany', { max })
}
