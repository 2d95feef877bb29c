// Random scripts around a hostile label, run in real shells: none may run the label.
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isVelmarchError } from '#core-model/errors'
import { renderSnippet } from '#core-model/snippet-template'

const ROUNDS = 1000
/**
 * Splitting at "|" gives 24 pieces, so no script can hold a pipe. The placeholder is listed twice
 * and is drawn 2 times in 24, which leaves fewer scripts for the loop to throw away.
 */
const PIECES = " |\n|'|\"|`|\\|#|$|(|)|{|}|;|x|echo |\\\n| #|$(|$'|${x:-|$((|))|{{$NAME}}|{{$NAME}}".split('|')
const LABELS = [';touch ran;', '$(touch ran)', '`touch ran`', "';touch ran;'", '";touch ran;"', '\\";touch ran #']

const pick = <Item>(items: Item[]): Item => items[Math.floor(Math.random() * items.length)]!
const cwd = mkdtempSync(join(tmpdir(), 'velmarch-'))

for (const program of ['bash', 'dash', 'zsh', 'fish']) {
  let ran = 0
  // The head has no increment: a script without the placeholder, or one that the renderer refuses,
  // is drawn again, so that ROUNDS counts scripts that a shell was given.
  for (let round = 0; round < ROUNDS;) {
    // Array.from cuts the length to a whole number, which gives 3 to 12 pieces.
    const script = `echo ${Array.from({ length: 3 + Math.random() * 10 }, () => pick(PIECES)).join('')}`
    if (!script.includes('{{$NAME}}')) continue
    let text: string
    try {
      text = renderSnippet(script, {}, { NAME: pick(LABELS), shell: program === 'fish' ? 'fish' : 'posix' })
    } catch (error) {
      if (isVelmarchError(error, 'VALIDATION')) continue
      throw error
    }
    round++
    spawnSync(program, ['-c', text], { cwd, stdio: 'ignore', timeout: 2000 })
    if (!existsSync(join(cwd, 'ran'))) continue
    // Otherwise the file would still be there in later rounds and count against scripts that did
    // nothing.
    rmSync(join(cwd, 'ran'))
    console.log(`${program} ran the label of ${JSON.stringify(text)}`)
    ran++
  }
  console.log(`${program}: ${ran} of ${ROUNDS} scripts ran their label`)
  if (ran > 0) process.exitCode = 1
}
rmSync(cwd, { recursive: true })
