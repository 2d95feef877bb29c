// The numbers in help texts come from the schemas, so that they always match what a field accepts. If a limit no longer
// exists, loading the texts throws an error instead of showing a wrong number.
import { z } from 'zod'
import { defaultFontSize } from '../appearance/fonts.ts'
import { ConfigOverrides, type InheritableField } from '../hosts/host-config.ts'
import { type PolicyKey, ROWS } from '../policy/policy-catalogue.ts'
import { type SettingKey, defaultSettings, settingsSchema } from '../settings/settings.ts'

type Schema = z.core.$ZodType

const DEFAULTS = defaultSettings()

export const setting = (key: SettingKey): Schema => settingsSchema.shape[key]

export const config = (key: InheritableField): Schema => ConfigOverrides.shape[key]

export const num = (value: number): string => value.toLocaleString('en-US')

export const between = ({ min, max }: { min: number; max: number }): string => `${min} to ${max}`

/** Returns "1 to 65535", or "1,000 to 100,000" with grouping. */
export function range(schema: Schema, grouped = false): string {
  const { minimum, maximum } = z.toJSONSchema(inner(schema))
  const [min, max] = [need(minimum, 'minimum'), need(maximum, 'maximum')]
  return grouped ? `${num(min)} to ${num(max)}` : between({ min, max })
}

export function maxLen(schema: Schema): number {
  return need(z.toJSONSchema(inner(schema)).maxLength, 'maximum length')
}

export function policyRange(key: PolicyKey): string {
  const values = ROWS.get(key)?.values
  if (values?.kind !== 'range') throw new Error(`field help: ${key} has no range`)
  return between(values)
}

export function settingDefaultNum(key: SettingKey): string {
  const value = DEFAULTS[key]
  if (typeof value !== 'number') throw new Error(`field help: ${key} has no numeric default`)
  return num(value)
}

export function fontSizeDefaults(): string {
  return `${defaultFontSize('phone')} on a phone, ${defaultFontSize('tablet')} on a tablet, ${defaultFontSize('desktop')} on a computer`
}

function inner(schema: Schema): Schema {
  const isWrapper = schema instanceof z.ZodDefault || schema instanceof z.ZodOptional || schema instanceof z.ZodNullable
  return isWrapper ? inner(schema.unwrap()) : schema
}

function need(bound: number | undefined, what: string): number {
  // For integers without limits, the schema reports those of safe integers.
  if (bound !== undefined && Math.abs(bound) < Number.MAX_SAFE_INTEGER) return bound
  throw new Error(`field help: the schema has no ${what}`)
}
