/** "1:05", or "1:02:05" from an hour on. */
export function formatDuration(ms: number): string {
  const total = Math.max(0, Math.floor(ms / 1000))
  // For 3,725,000 ms the total is 3725: 1 hour, 62 % 60 = 2 minutes and 5 seconds, so "1:02:05".
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor(total / 60) % 60, total % 60]
  const inTwoDigits = (part: number) => String(part).padStart(2, '0')
  return hours > 0 ? `${hours}:${inTwoDigits(minutes)}:${inTwoDigits(seconds)}` : `${minutes}:${inTwoDigits(seconds)}`
}
