import { z } from 'zod'

/** A record with a maximum size. It is counted first, because zod looks at every member, even after a wrong one. */
export function boundedRecord<Key extends z.core.$ZodRecordKey, Value extends z.core.$ZodType>(
  max: number,
  key: Key,
  value: Value,
) {
  const record = z.record(key, value)
  const isShort = (members: unknown) => Object.keys(Object(members)).length <= max
  return z.custom<z.input<typeof record>>(isShort, 'Too many members').pipe(record)
}
