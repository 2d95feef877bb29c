// Damaged files for every importer, and the editor of ssh_config against its parser. Pass a seed as argument to repeat
// a run.
import assert from 'node:assert/strict'
import { isVelmarchError } from '#core-model/errors'
import { ImportDraft, ImportKind } from '#core-model/records/import-records'
import { parseDescribeInstancesXml } from '#import/cloud/ec2'
import { parseImport } from '#import/parse'
import { addHostToConfig, editHostInConfig, REFUSED, removeHostFromConfig } from '#import/ssh-config/edit'
import { parseLinkedConfig } from '#import/ssh-config/linked'
import { SAMPLES } from '../../test/import/samples.ts'
import { random } from '../shared/random.ts'

const CASES = 3000
/**
 * Characters with a meaning in one of the formats, and some longer pieces: half of a surrogate
 * pair, a key that plain objects treat specially, a number beyond the safe integers and a comment
 * that is never closed.
 */
const PIECES = [
  ...Array.from('\n\r\t "\'\\,;:=#%*?![]{}<>/&@-09a€\u2028'),
  '\ud83d',
  '__proto__',
  '9'.repeat(20),
  '<!--',
]
const EC2 = `<DescribeInstancesResponse><reservationSet><item><instancesSet><item><instanceId>i-1</instanceId></item>
</instancesSet></item></reservationSet></DescribeInstancesResponse>`

const noise = (pieces: number) => Array.from({ length: pieces }, () => PIECES[random(PIECES.length)]).join('')

/** Replaces one part of the text by noise or by another part. */
function damaged(text: string, repeatTo = 0): string {
  const [at, from] = [random(text.length + 1), random(text.length + 1)]
  const piece = random(2) ? noise(1 + random(3)) : text.slice(from, from + 1 + random(60))
  // `repeat` drops the fraction: a piece of 30 characters is repeated 3333 times and gives 99,990.
  // An empty piece, which comes from a slice at the very end, is left alone, since dividing by its
  // length would give Infinity and `repeat` would throw.
  const insert = repeatTo && piece ? piece.repeat(repeatTo / piece.length) : piece
  return text.slice(0, at) + insert + text.slice(at + random(8))
}

/**
 * Only `config` can be read and no pattern matches a file, so an include in damaged text never
 * reaches the disk.
 */
const readLinked = (text: string) =>
  parseLinkedConfig('config', { read: async (path) => (path === 'config' ? text : null), glob: async () => [] })

async function fuzz(name: string, sample: string, read: (text: string) => Promise<unknown>): Promise<void> {
  for (let count = 0; count < CASES; count++) {
    let text = sample
    for (let damages = 1 + random(6); damages > 0; damages--) text = damaged(text)
    // Nothing is caught here, so a reader that may refuse its input has to handle that error
    // itself, as the one for EC2 does.
    await read(text)
  }
  // Repeating a piece shows which parsers need more than linear time.
  let slowest = { ms: 0, text: '' }
  for (let count = 0; count < 150; count++) {
    const text = damaged(sample, 100_000)
    const start = performance.now()
    await read(text)
    const ms = performance.now() - start
    if (ms > slowest.ms) slowest = { ms, text }
  }
  // Forty characters from the middle show what was repeated, without printing the whole text.
  const unit = JSON.stringify(slowest.text.slice(50_000, 50_040))
  console.log(`${name}: ${CASES} damaged files read; the slowest 100 KB took ${slowest.ms.toFixed(0)} ms: ${unit}`)
}

for (const kind of ImportKind.options)
  await fuzz(kind, SAMPLES[kind], async (content) => {
    const draft = ImportDraft.parse(await parseImport(kind, { content }, async () => null))
    const hostIds = new Set(draft.hosts.map(({ draftId }) => draftId))
    // A chain may only name hosts of the same draft, even when the damage has hit the host it
    // refers to.
    for (const id of draft.hosts.flatMap(({ chainDraftIds }) => chainDraftIds)) assert.ok(hostIds.has(id), content)
  })
await fuzz('linked ssh_config', SAMPLES.ssh_config, readLinked)
// Only this one error is accepted; with any other the assertion fails and ends the run.
await fuzz('EC2', EC2, (text) =>
  parseDescribeInstancesXml(text).catch((error: unknown) => assert.ok(isVelmarchError(error, 'CLOUD_API_ERROR'))),
)

// Any record is either refused, or read back unchanged without affecting the other hosts.
const CONFIG = 'Host a\n  Port 1\n\n# all\nHost *\n  Port 2\n'
/**
 * The version of the host `a` before any edit. The default runs `assert.fail` if the parser finds
 * no host at all.
 */
const [{ version } = assert.fail()] = (await readLinked(CONFIG)).hosts
let written = 0
for (let count = 0; count < 10 * CASES; count++) {
  // The `x` keeps the alias from being empty.
  const [alias, user] = [`x${noise(random(4))}`, noise(1 + random(4))]
  try {
    // Adding with one user and then changing it takes each record through both functions.
    const text = editHostInConfig(addHostToConfig(CONFIG, alias, { user: 'first' }), alias, { user })
    const { hosts } = await readLinked(text)
    // There must be exactly two hosts, as `Host *` does not count as one. A line break that got
    // into the file unescaped could add a host or change `a`, and the count or the version would
    // tell.
    assert.deepEqual(
      [hosts.length, hosts[0]?.version, hosts[1]?.alias, hosts[1]?.user],
      [2, version, alias, user],
      text,
    )
    // Removing the host must give back the first text to the character, with its comment and blank
    // line.
    assert.equal(removeHostFromConfig(text, alias), CONFIG)
    written++
  } catch (error) {
    // A failed assertion is not a refusal either, so it is thrown on and stops the run.
    if (!isVelmarchError(error, REFUSED)) throw error
  }
}
console.log(`editor: ${written} odd names and users were read back as they were written, the others refused`)
