// Random scripts around a hostile label, run in real shells: none may execute the label. Pass the number of scripts as
// argument.
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isVelmarchError } from '#core-model/errors'
import { renderSnippet } from '#core-model/snippets/snippet-template'

const ROUNDS = Number(process.argv[2] ?? 1000)
const NOISE = " |\n|'|\"|`|\\|#|$|$|(|)|{|}|;|x|echo |\\\n| #|$(|$'|${x:-|$((|))|{{v:\\}}|{{$PORT}}".split('|')
/** Mostly in pairs: a shell does not run a line with an open quote. */
const PAIRS = ["' '", '" "', '" "', '` `', '( )', '$( )', "$' '", '${x:- }', '{ }'].map((pair) => pair.split(' '))
const LABELS = [';RUN;', '$(RUN)', '`RUN`', "';RUN;'", '";RUN;"', '\\";RUN #', ');RUN;(', "\\';RUN #"]
/** A broken script can end the shell that reads it, so each gets a subshell. */
const POSIX_LOOP = 'for f in *.sh; do (. ./$f); done'
const EACH_SCRIPT = {
  bash: POSIX_LOOP,
  dash: POSIX_LOOP,
  zsh: POSIX_LOOP,
  fish: 'for f in *.sh; source $f; end',
}

const pick = <Item>(items: Item[]): Item => items[Math.floor(Math.random() * items.length)]!

function randomText(depth: number): string {
  return Array.from({ length: 1 + Math.random() * 3 }, () => {
    const kind = Math.random()
    if (kind < 0.4 && depth > 0) return pick(PAIRS).join(randomText(depth - 1))
    return kind < 0.8 ? pick(NOISE) : '{{$NAME}}'
  }).join('')
}

/** The next script that is not refused. If its label is executed, it creates a file with this number. */
function randomScript(number: number, shell: 'posix' | 'fish'): string {
  for (;;) {
    const script = `echo ${randomText(3)}${randomText(1)}`
    const NAME = pick(LABELS).replace('RUN', `touch ran-${number}`)
    try {
      const text = renderSnippet(script, {}, { NAME, PORT: '22', shell })
      if (text.includes('touch')) return text
    } catch (error) {
      if (!isVelmarchError(error)) throw error
    }
  }
}

for (const [program, eachScript] of Object.entries(EACH_SCRIPT)) {
  const shell = program === 'fish' ? 'fish' : 'posix'
  const cwd = mkdtempSync(join(tmpdir(), 'velmarch-'))
  const scripts = Array.from({ length: ROUNDS }, (_, n) => randomScript(n, shell))
  writeFileSync(join(cwd, 'last.sh'), 'touch done')
  scripts.forEach((text, n) => writeFileSync(join(cwd, `${n}.sh`), text))
  spawnSync(program, ['-c', eachScript], { cwd, stdio: 'ignore' })
  const files = readdirSync(cwd)
  const ran = files.flatMap((name) => /^ran-(\d+)$/.exec(name)?.[1] ?? [])
  rmSync(cwd, { recursive: true })

  if (!files.includes('done')) throw new Error(`${program} did not get through its scripts`)
  for (const n of ran) console.log(`${program} ran the label of ${JSON.stringify(scripts[Number(n)])}`)
  console.log(`${program}: ${ran.length} of ${ROUNDS} scripts ran their label`)
  if (ran.length > 0) process.exitCode = 1
}
