/*
 * Tests the steps from a typed line to the completions offered for it. They cover finding the word
 * to complete, following the shell's folder, reading manual pages, quoting, and ranking by past
 * use. They also cover the last filter, which drops text that must not reach the terminal. The
 * modules are called directly with plain data, so no shell or host is needed; times are passed in,
 * which keeps the ranking repeatable.
 */
import { expect, test } from 'vitest'
import { findTarget } from './analysis.ts'
import { FolderTracker } from './folder.ts'
import { readHistory, weightIn } from './history.ts'
import { answerWith, bestMatches, fileWord, itemOf, optionWord } from './items.ts'
import { readCommandLine } from './lexer.ts'
import { readManualPage } from './manual.ts'
import { readSnippets, snippetsFor } from './snippets.ts'

/** The target of a line as "start | typed | kind of value". */
function targetIn(line: string): string {
  const target = findTarget(line, readCommandLine(line))
  if (!target) return 'nothing'
  const { start, typed, takes, options, subcommands } = target
  // A fixed list of values is an array, which String joins with commas, as in the row for
  // "journalctl -p". Kinds that are null drop out.
  const kinds = [options && `options ${options.pages.join()}`, subcommands && 'subcommands', takes && String(takes)]
  return [start, typed, kinds.filter(Boolean).join()].join('|')
}

// The number is where the completed part begins, not always the word: in the row with --git-dir
// the word starts at 4 and its "=" is 9 characters on, so the value starts at 4 + 9 + 1 = 14, its
// open quote included.
test.each([
  ['gi', '0|gi|command'],
  ['git che', '4|che|subcommands'],
  ['git checkout fe', '13|fe|branch'],
  ['git checkout -- fe', '16|fe|file'],
  ['git -C /srv checkout fe', '21|fe|branch'],
  ['git bisect --st', '11|--st|options git-bisect,git'],
  ['constructor x', '12|x|file'],
  // Only the last command counts, even one inside another.
  ['ls; cd s', '7|s|folder'],
  ['ls && systemctl restart ng', '24|ng|service'],
  ['echo "$(git checkout f', '21|f|branch'],
  ['echo $(date) > out', '15|out|file'],
  ['ls 2>er', '5|er|file'],
  // Prefixes of a command.
  ['LANG=C sudo -u root systemctl stop s', '35|s|service'],
  ['sudo -u ro', '8|ro|user'],
  ['sudo ap', '5|ap|command'],
  ['env A=1 git checkout f', '21|f|branch'],
  ['for a in b c; do systemctl stop s', '32|s|service'],
  ['if ! gr', '5|gr|command'],
  // Options and their values.
  ['tar -xzf a', '9|a|file'],
  ['tar -xz a', '8|a|file'],
  ['du --ma', '3|--ma|options du'],
  ['git --git-dir="a b', '14|a b|folder'],
  ['journalctl -u ssh -p er', '21|er|emerg,alert,crit,err,warning,info,debug'],
  // Open and closed quotes.
  ["cat 'my fi", '4|my fi|file'],
  [String.raw`cat my\ fi`, '4|my fi|file'],
  ['cat it"\'"s', "4|it's|file"],
  // Words that the shell would expand.
  ['cat *.t', 'nothing'],
  ['cat $HOME/f', 'nothing'],
  ['cat ~bob/f', 'nothing'],
  ['echo $HO', '5|HO|variable'],
  ["echo '$HO", '5|$HO|file'],
  ['# a note', 'nothing'],
])('in %j the last word is %s', (line, target) => {
  expect(targetIn(line)).toBe(target)
})

// Null among the lines is one that could not be read completely. It makes the folder unknown until
// a "cd" with a full path; a relative "cd b" cannot recover it. "cd .." from the start is unknown
// too, as only the host knows what is above "~".
test.each([
  [['cd /srv'], '/srv'],
  [['cd'], '~'],
  [['cd "my files"', 'cd ../b'], '~/b'],
  [['cd /a', 'cd /b', 'cd -'], '/a'],
  [['cd /a', 'ls', 'cd ..', 'cd ..'], '/'],
  [['cd /a', null], null],
  [['cd /a', null, 'cd b'], null],
  [['cd /a; cd /b'], null],
  [['cd $DIR'], null],
  [['cd ..'], null],
  [[null, 'cd /c'], '/c'],
])("after %j the shell's folder is %s", (lines, folder) => {
  const tracker = new FolderTracker('~')
  // The order matters: "cd -" goes back to the folder before the last change. A line such as "ls"
  // leaves both folders as they are.
  for (const line of lines) tracker.noteRan(line)
  expect(tracker.folder).toBe(folder)
})

test('the options of a manual page are read in each of its formats', () => {
  // The page mixes bold by backspaces, bold by escape codes, descriptions below and beside the
  // option, and two traps: "--all" inside a description, and a wrapped sentence whose second line
  // starts with "-x" at the indentation of real options.
  const page = `TOOL(1)

N\bNA\bAM\bME\bE
       tool - does things

SYNOPSIS
       tool [OPTION]... FILE

OPTIONS
       -a, --all
              Show all.  Also hidden ones.

       \x1b[1m--size\x1b[0m=SIZE, -s SIZE
              set the size; see below

       -c     on one line

              --all is no option here.

       Without it, the option
       -x does nothing.
`
  // "Show all" ends at its first sentence, while the semicolon in the text for --size cuts
  // nothing.
  expect(readManualPage(page)).toEqual({
    description: 'does things',
    usage: 'tool [OPTION]... FILE',
    options: [
      { names: ['-a', '--all'], usage: '-a, --all', description: 'Show all' },
      { names: ['--size', '-s'], usage: '--size=SIZE, -s SIZE', description: 'set the size; see below', arg: 'SIZE' },
      { names: ['-c'], usage: '-c', description: 'on one line' },
    ],
  })
  expect(readManualPage('No manual entry for tool')).toBeNull()
})

test('matches in the typed case come first, then those used before', () => {
  const names = ['Main', 'main', 'make', 'man', 'other']
  // Only "man" has a weight, so it leads the names in the typed case. "Main" comes last because
  // its case differs, and "other" does not match.
  expect(bestMatches(names, 'ma', (name) => Number(name === 'man'))).toEqual(['man', 'main', 'make', 'Main'])
})

// The "~/" stays outside the quotes only when it means the home folder, since a quoted "~" is not
// expanded. "./" keeps a file named "-rf" from being read as options.
test.each([
  ['a b', false, "'a b'"],
  ['~/a b/', true, "~/'a b/'"],
  ['~/a', false, "'~/a'"],
  ['-rf', false, './-rf'],
])('the file %j (from home: %s) is typed as %s', (path, isHome, word) => expect(fileWord(path, isHome)).toBe(word))

// Unlike a file, an option must keep its leading "-", so just the "?" that the shell could expand
// is quoted.
test.each([
  ['--amend', '--amend'],
  ['-0', '-0'],
  ['-?', "-'?'"],
])('the option %s is typed as %s', (name, word) => expect(optionWord(name)).toBe(word))

test('what the host would receive as other text is dropped', () => {
  // The en dash does not exist in ISO-8859-1, while "é" does. The replacement character is dropped
  // even in UTF-8.
  const offered = (charset: string) =>
    answerWith(
      '',
      ['rm a–b', 'rm é', 'rm \ufffd'].map((line) => itemOf('path', { name: line }, line)),
      [],
      charset,
    )
  expect(offered('UTF-8').map(({ line }) => line)).toEqual(['rm a–b', 'rm é'])
  expect(offered('ISO-8859-1').map(({ line }) => line)).toEqual(['rm é'])
})

test('text with control characters is dropped, and nothing is offered twice', () => {
  const item = (line: string) => itemOf('path', { name: line, description: 'a\x1b[31mb' }, line)
  const lines = ['typed', 'a\x1b[A', 'b\u202ec', 'good', 'good', 'x'.repeat(4097)]
  // Of the six lines, "good" alone remains, once, although both lists hold it. A description is
  // shown but not typed, so it loses its escape character instead of the whole item being dropped.
  expect(answerWith('typed', lines.map(item), [item('good')])).toEqual([{ ...item('good'), description: 'a[31mb' }])
  const many = Array.from({ length: 90 }, (_, index) => item(`${index}`))
  // The second list keeps a place even when the first could fill the answer: 49 of the 90 items
  // and "last" make 50.
  expect(answerWith('', many, [item('last')]).map(({ line }) => line)).toEqual([
    ...Array.from({ length: 49 }, (_, index) => `${index}`),
    'last',
  ])
})

test('commands are ranked by how often and how recently they ran on this host', async () => {
  const day = 24 * 60 * 60 * 1000
  const run = (command: string, daysAgo: number, hostId: string | null = 'h') => ({
    command,
    hostId,
    executedAt: 100 * day - daysAgo * day,
  })
  const records = [run('old', 30), run('old', 30), run('new', 0), run('often', 7), run('often', 7), run('often', 7)]
  // "often" has three runs at half weight, 3 × 0.5 = 1.5, which beats the one fresh run of "new";
  // the two runs of "old" together weigh less than that. The run without a host id belongs to
  // another history and is left out.
  const { lines } = await readHistory([...records, run('elsewhere', 0, null)], 'h', 100 * day)
  expect(lines).toEqual(['often', 'new', 'old'])
})

test('a word counts for the command that it was used with', async () => {
  const commands = ['ssh -o A=b web', 'ls -l | sudo grep -i x', 'git push -f']
  const history = await readHistory(
    commands.map((command) => ({ command, hostId: null, executedAt: 1 })),
    null,
    1,
  )
  const bestIn = (line: string, words: string[]) => {
    // The owner found for the typed line must be spelled like the one stored from history, or no
    // use would count.
    const { typed, owner } = findTarget(line, readCommandLine(line))!
    return bestMatches(words, typed, (word) => weightIn(history, owner, word))[0]
  }
  expect(bestIn('ls -', ['-a', '-f', '-i', '-l', '-o'])).toBe('-l')
  // "-f" was used with "git push", which says nothing about "git commit", so the first name stays
  // ahead.
  expect(bestIn('git commit -', ['-a', '-f'])).toBe('-a')
  expect(bestIn('sudo git push -', ['-a', '-f'])).toBe('-f')
  // After sudo a command is expected, so "grep" was counted as a command and not as an argument of
  // sudo.
  expect(bestIn('sudo g', ['gawk', 'grep'])).toBe('grep')
})

test('only snippets that need no input are offered', () => {
  const snippet = (script: string, kind?: 'note') => ({ name: 'Deploy the web', description: '', script, kind })
  const scripts = ['up {{where:prod}}', 'up {{where}}', 'up {{$HOST}}', 'a\nb'].map((script) => snippet(script))
  const ready = readSnippets([...scripts, snippet('a note', 'note')])
  // A default fills its placeholder, so "{{where:prod}}" becomes "prod". The scripts with an open
  // placeholder, with "{{$HOST}}" or with two lines are left out, as is the note.
  expect(ready.map(({ line }) => line)).toEqual(['up prod'])
  // "up" begins the line and "we" begins a word of the name, but "eb" is only found inside a word.
  expect(['up', 'we', 'eb'].map((typed) => snippetsFor(ready, typed, 3).length)).toEqual([1, 1, 0])
})
