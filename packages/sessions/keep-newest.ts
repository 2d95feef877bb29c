/** After one was added. */
export function keepNewest(kept: Map<string, unknown> | Set<string>, limit: number): void {
  const [oldest] = kept.keys()
  if (kept.size > limit) kept.delete(oldest!)
}
