import { expect, test } from 'vitest'
import { isSecretName } from './secret-names.ts'
import { aiSecretMatcher, patternMatches, valueMatches } from './secrets.ts'

const word = (length: number): string => 'aB3'.repeat(length).slice(0, length)

/** Each secret is marked with « and ». Texts without these must have no match. */
test.each([
  `x\n«-----BEGIN OPENSSH PRIVATE KEY-----\nb3Bl\n-----END OPENSSH PRIVATE KEY-----»\ny`,
  `«-----BEGIN PGP PRIVATE KEY BLOCK-----\nno end»`,
  `«---- BEGIN SSH2 ENCRYPTED PRIVATE KEY ----\nx\n---- END SSH2 ENCRYPTED PRIVATE KEY ----»`,
  `Private-Lines: 2\r\n«AAAA\r\nBB==»\r\nPrivate-MAC: «${'0f'.repeat(20)}»`,
  `«sk-ant-${word(16)}» «sk-proj-${word(20)}» «ghp_${word(30)}» «github_pat_${word(40)}» «glpat-${word(20)}»`,
  `«xoxb-${word(10)}» «AKIA${'A1'.repeat(8)}» AKIA${'A1'.repeat(9)} «AIza${word(35)}» «ya29.${word(20)}»`,
  `«eyJ${word(8)}.${word(8)}.${word(8)}» «npm_${word(36)}» npm_${word(37)} «hf_${word(30)}» «sk_live_${word(16)}»`,
  `id-«eyJ${word(8)}.${word(8)}.${word(8)}» eyJ${word(8)}.short.${word(8)}`,
  `«whsec_${word(16)}» «SG.${word(16)}.${word(16)}» «dop_v1_${'0f'.repeat(32)}» «glsa_${word(32)}» «hvs.${word(20)}»`,
  `https://hooks.slack.com/services/«T00/B00/${word(8)}»`,
  `curl -H 'Authorization: Bearer «abcdefgh»' https://a.example`,
  `Proxy-Authorization: Digest «username="a", response="b"»\nHost: a`,
  `X-Api-Key: «one two»`,
  `the basic idea and Bearer instruments, but bearer «abc-defgh»`,
  `git clone https://me:«p@ss:w0rd»@git.example/a.git`,
  `https://git.example:8080/a?b=c&token=«x1»&d=e#f`,
  `tool --password «hunter2» --api-key="«a b»" --token $TOKEN --secret "" --db-password=«x»`,
  `sshpass -p «x» ssh a; docker login -u me -p '«x y»'; mysql -u root -p«x» db; redis-cli -h a -a «x»; mkdir -p a`,
  `curl -u me:«secret1» https://a.example`,
  `machine a.example login me password «x»`,
  `  password «x»\nthe password is lost`,
  `PWD=/home/me OLDPWD=/ DB_PASSWORD=«x» apiKey: «y» "secret" => '«a b»' TOKEN=$OTHER KEY="" SORT_KEY=a`,
  `Server=a;PWD=«x»;User=b`,
  `TOKEN=«"no end»\nnext`,
  `TOKEN=«${word(6000)}» next`,
])('%j', (marked) => {
  const text = marked.replace(/[«»]/g, '')
  const hidden = Array.from(text, () => false)
  for (const { start, end } of patternMatches(text)) hidden.fill(true, start, end)
  const found = Array.from(text, (unit, at) => {
    const opens = hidden[at] && !hidden[at - 1] ? '«' : ''
    return `${opens}${unit}${hidden[at] && !hidden[at + 1] ? '»' : ''}`
  })
  expect(found.join('')).toBe(marked)
})

test.each([
  ['DB_PASSWORD apiKey SSH_KEY TOKEN2 GITHUB_TOKEN PUBLICKEY myPass', true],
  ['PWD OLDPWD PUBLIC_KEY PRIMARY_KEY2 SORT_KEY MONKEY HOTKEY compass user _', false],
])('the names %s: %s', (names, isSecret) => {
  expect(names.split(' ').filter((name) => isSecretName(name) !== isSecret)).toEqual([])
})

test('stored secrets are found in the forms in which people paste them', () => {
  const key = `-----BEGIN PRIVATE KEY-----\n${word(64)}\nshort\n-----END PRIVATE KEY-----\n`
  const matcher = aiSecretMatcher([key, 'pass', 'password', 'abc', 'REDACT', null])
  const found = (text: string): string[] => valueMatches(text, matcher).map(({ start, end }) => text.slice(start, end))
  expect(found(`x ${key.trim().replaceAll('\n', '\r\n')} y`)[0]).toBe(key.trim().replaceAll('\n', '\r\n'))
  expect(found(`${word(64)} short -----BEGIN PRIVATE KEY-----`)).toEqual([word(64)])
  expect(found('a pass\r\nword')).toEqual(['pass', 'pass\r\nword'])
  expect(found('password, pass, abc, [REDACTED]').toSorted()).toEqual(['pass', 'pass', 'password'])
  expect(matcher.longest).toBe(key.length + 2)
})

test('searching many repeated token prefixes takes linear time', () => {
  expect(patternMatches('-eyJ'.repeat(100_000))).toEqual([])
})
