/** Computes something once for each list, for all components that need it, and forgets it with the list. */
export function oncePerList<List extends object, Result>(compute: (list: List) => Result): (list: List) => Result {
  const results = new WeakMap<List, { result: Result }>()
  return (list) => {
    const known = results.get(list) ?? { result: compute(list) }
    results.set(list, known)
    return known.result
  }
}
