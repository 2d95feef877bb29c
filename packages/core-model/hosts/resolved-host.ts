/*
 * Builds the zod schema for a fully resolved host, pairing each value with the level it came from.
 * The per-field part is derived from the override schemas, and the effective credentials and
 * missing references are added to it by hand.
 */
import { z } from 'zod'
import { ConfigOverrides, INHERITABLE_FIELDS } from './host-config.ts'
import { REFERRING_FIELDS, type ResolvedFields, type ResolvedHostConfig } from './resolve-host.ts'

const Source = z.object({
  kind: z.enum(['host', 'group', 'identity', 'personal', 'default']),
  id: z.string().optional(),
  name: z.string().optional(),
})
const resolvedOf = <Value>(value: z.ZodType<Value, Value>) => z.object({ value: value.nullable(), source: Source })
/**
 * `unwrap` takes off the wrapper that lets an override be left out; `resolvedOf` then admits null
 * instead.
 */
const fields = INHERITABLE_FIELDS.map((field) => [field, resolvedOf<unknown>(ConfigOverrides.shape[field].unwrap())])
/**
 * The annotation ties each key to its own schema, which `Object.fromEntries` cannot infer.
 */
const resolvedFields: { [Field in keyof ResolvedFields]: z.ZodType<ResolvedFields[Field], ResolvedFields[Field]> } =
  Object.fromEntries(fields)

/** The schema of what `resolveHostConfig` returns, apart from it so that windows can resolve without schemas. */
export const ResolvedHost: z.ZodType<ResolvedHostConfig, ResolvedHostConfig> = z.object({
  ...resolvedFields,
  effectiveUsername: resolvedOf(z.string()),
  effectivePassword: resolvedOf(z.string()),
  effectiveKeyId: resolvedOf(z.string()),
  missingRefs: z.array(z.object({ field: z.enum(REFERRING_FIELDS), id: z.string() })),
})
