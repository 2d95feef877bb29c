/** The local midnight that begins a day such as "2024-03-01"; none for a day that the calendar lacks. */
const dayStart = (day: string): number | undefined => midnight(day, 0)

/** From the first day to the end of the last, each local and optional. The end itself is outside. */
export function exportRange(first: string, last: string): { from?: number; to?: number } {
  const from = dayStart(first)
  // By the calendar: a day on which the clocks change has 23 or 25 hours.
  const to = midnight(last, 1)
  return { ...(from !== undefined && { from }), ...(to !== undefined && { to }) }
}

function midnight(text: string, daysLater: number): number | undefined {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text)?.map(Number) ?? []
  if (year === undefined || month === undefined || day === undefined) return undefined
  const start = new Date(year, month - 1, day)
  // A date that does not exist, such as 30 February, would be taken for one in March.
  if (start.getMonth() !== month - 1 || start.getDate() !== day) return undefined
  return start.setDate(day + daysLater)
}
