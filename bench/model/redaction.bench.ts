// Remote hosts write much of what is logged, so redaction must take linear time: four times as long for four times the
// text.
import { redactSecretsInText } from '#core-model/redaction'

const HOSTILE = ['a', 'a1+', '-eyJ', 'eyJaaaaaaaa.', 'token', 'password="', 'http://a:', '-----BEGIN A ', ' ', '+']

for (const seed of HOSTILE) {
  const [short, long] = [100_000, 400_000].map((length) => milliseconds(seed.repeat(length / seed.length)))
  console.log(
    `${JSON.stringify(seed).padEnd(20)} 400 KB ${long!.toFixed(1)} ms, ${(long! / short!).toFixed(1)} × 100 KB`,
  )
}

function milliseconds(text: string): number {
  const times = Array.from({ length: 9 }, () => {
    const start = performance.now()
    redactSecretsInText(text)
    return performance.now() - start
  })
  return Math.min(...times)
}
