/** How many ended transfers stay in the queue. What left a part file is also on the list of unfinished ones. */
const MOST_ENDED = 100

/** Those that leave the queue, so that it does not grow for ever. */
export function endedLongAgo<Transfer extends { finishedAt?: number }>(transfers: Iterable<Transfer>): Transfer[] {
  const ended = [...transfers].filter(({ finishedAt }) => finishedAt !== undefined)
  return ended.toSorted((a, b) => a.finishedAt! - b.finishedAt!).slice(0, -MOST_ENDED)
}
