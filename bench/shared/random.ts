// Random numbers for a fuzz run. Pass its seed as first argument to repeat it.
let state = Number(process.argv[2] ?? Date.now() % 2 ** 31) || 1
console.log(`seed ${state}`)

export function random(below: number): number {
  state ^= state << 13
  state ^= state >>> 17
  state ^= state << 5
  return (state >>> 0) % below
}
