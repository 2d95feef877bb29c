/** A copy without some keys. Stores never change their records in place, so that readers can compare by identity. */
export function without<Value>(record: Readonly<Record<string, Value>>, ...keys: string[]): Record<string, Value> {
  const rest = { ...record }
  for (const key of keys) delete rest[key]
  return rest
}
