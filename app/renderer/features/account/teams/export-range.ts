/** Local midnight at the start of a day such as "2024-03-01"; undefined for an invalid date. */
const dayStart = (day: string): number | undefined => midnight(day, 0)

/** From the start of the first day to the end of the last, in local time. Both are optional, and `to` is exclusive. */
export function exportRange(first: string, last: string): { from?: number; to?: number } {
  const from = dayStart(first)
  // Calendar days, because a day on which the clocks change has 23 or 25 hours.
  const to = midnight(last, 1)
  return { ...(from !== undefined && { from }), ...(to !== undefined && { to }) }
}

function midnight(text: string, daysLater: number): number | undefined {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text)?.map(Number) ?? []
  if (year === undefined || month === undefined || day === undefined) return undefined
  const start = new Date(year, month - 1, day)
  // `Date` would turn 30 February into a day in March.
  if (start.getMonth() !== month - 1 || start.getDate() !== day) return undefined
  return start.setDate(day + daysLater)
}
