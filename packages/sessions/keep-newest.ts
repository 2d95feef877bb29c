/** Called after adding an entry. Removes the oldest one if there are more than `limit`. */
export function keepNewest(kept: Map<string, unknown> | Set<string>, limit: number): void {
  const [oldest] = kept.keys()
  if (kept.size > limit) kept.delete(oldest!)
}
