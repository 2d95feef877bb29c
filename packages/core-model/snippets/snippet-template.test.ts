/*
 * Renders small templates and compares the script that comes out, or the error, with the expected
 * one. Values given alone go in as written, built-in ones such as NAME are quoted for the shell
 * where they need it, and with quotesValues the given values are quoted too. Several tables try a
 * risky value and then a plain one in the same script, because the place and the text decide
 * together whether a value is refused. One test runs its results in real shells, so these must be
 * installed.
 */
import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { hostIn } from '../../../test/profile/records.ts'
import type { Host } from '../hosts/hosts.ts'
import { builtinsIn, filledSnippet, parseVariables, renderSnippet, snippetBuiltins } from './snippet-template.ts'

// A default is kept to the space, as in " x ", and ends at the first "}}", so a third bracket is
// text. The first default, here 1, serves all references to that name, while an empty value still
// counts as given. What is no valid reference stays as it is, and a backslash before a valid one
// is dropped. "$&" guards against inserting values as a replacement pattern, where it would stand
// for the match.
test.each([
  ['{{ name }} {{name}}', { name: 'a' }, 'a a'],
  ['{{name: x }}|{{empty:}}|{{a:}}}', {}, ' x ||}'],
  ['{{a}} {{a:1}} {{a:2}}', {}, '1 1 1'],
  ['{{a:1}}.', { a: '' }, '.'],
  ['{{1x}} {{}} {{ na me }} \\{{name}} {{a:x\ny}}', {}, '{{1x}} {{}} {{ na me }} {{name}} {{a:x\ny}}'],
  ['{{{x}}', { x: '$&' }, '{$&'],
  ['{{$USER:the root}} {{ $OTHER :x}}', {}, "'the root' {{$OTHER:x}}"],
])('%j with %j', (script, values, rendered) => {
  expect(renderSnippet(script, values)).toBe(rendered)
})

test('the script that is shown before a run has the values, and variables of the host as written', () => {
  // The value goes in without quotes, as this text is for reading. The second {{path}} has no
  // default of its own and takes "/" from the first.
  const script = 'df {{path:/}} {{path}} {{$NAME}} {{missing}} \\{{x}}'
  expect(filledSnippet(script, { path: '/tmp; ls' })).toBe('df /tmp; ls /tmp; ls {{$NAME}} {{missing}} {{x}}')
  expect(filledSnippet(script, {})).toBe('df / / {{$NAME}} {{missing}} {{x}}')
})

test('a script asks for each of its own variables once, but not for built-in ones', () => {
  const script = '{{b}} {{$PORT}} {{a:1}} {{b:2}} {{$OTHER}} {{$HOST}} {{$PORT}}'
  // The order is that of first appearance, but b gets its default from a later reference. $OTHER
  // is no known built-in variable, so neither list has it.
  expect(parseVariables(script)).toEqual([
    { name: 'b', default: '2' },
    { name: 'a', default: '1' },
  ])
  expect(builtinsIn(script)).toEqual(['PORT', 'HOST'])
})

// "toString" exists on every plain object, so a lookup that does not check for own keys would find
// a function and insert it.
test.each([
  ['{{a}} {{$USER}} {{$HOST}} {{$USER}}', {}, 'This snippet needs a host for {{$USER}}, {{$HOST}}'],
  ['{{toString}} {{b}}', {}, 'Missing snippet variables: toString, b'],
  ['{{a}}', { a: 'x\nid' }, 'A snippet variable value cannot contain a line break: a'],
])('%j with %j is refused', (script, values, message) => {
  expect(() => renderSnippet(script, values)).toThrow(message)
})

test("a label is inserted only if the host's shell is known to be supported", () => {
  // "web 1" has a space and needs quotes, which requires a known shell; "web-1" needs none and
  // passes even with null. The system of the host outweighs the login: windows and junos are
  // refused although it says "posix".
  const render = (fields: Partial<Host>, login: 'posix' | null) =>
    renderSnippet(
      '{{$NAME}}:{{$PORT}}',
      {},
      snippetBuiltins(hostIn({ id: 'v' }, { label: 'web 1', ...fields }), '', null, login),
    )
  expect(render({}, 'posix')).toBe("'web 1':22")
  expect(render({ label: 'web-1' }, null)).toBe('web-1:22')
  expect(() => render({}, null)).toThrow('has not seen a POSIX shell')
  expect(() => render({ osId: 'windows' }, 'posix')).toThrow('has not seen a POSIX shell')
  expect(() => render({ osId: 'junos' }, 'posix')).toThrow('has not seen a POSIX shell')
  expect(() => render({ label: 'web\u202e1' }, 'posix')).toThrow('a control character')
})

// In these places quotes would not protect a label: within arithmetic or a here-document they are
// not read as usual, and after the backslash from {{v:\}} the opening quote would itself be
// escaped. "web-1" needs no quotes, so it may stand in all of them.
test.each([
  'echo `echo {{$NAME}}`',
  'echo $(( {{$NAME}} ))',
  'echo $[ {{$NAME}} ]',
  'echo ${x:-{{$NAME}} }',
  'cat <<E\n{{$NAME}}\nE',
  'echo # {{$NAME}}',
  'echo {{v:\\}}{{$NAME}}',
  'echo "$(case x in x) echo {{$NAME}};; esac)"',
  "echo hi \\\n# it's\necho {{$NAME}}",
  "echo `true # it's\n`'`'; echo {{$NAME}}",
  "echo $'it\\'s {{$NAME}}'",
  "echo 'a\\' {{$NAME}}",
  'echo "$$({{$NAME}})"',
  'echo "$\\\n(echo {{$NAME}})"',
  "echo `echo '`'` {{$NAME}} '",
])('no label is inserted into %j', (script) => {
  const render = (NAME: string) => renderSnippet(script, {}, { NAME, shell: 'posix' }, { interactive: true })
  expect(() => render('x;id')).toThrow('cannot be inserted safely')
  expect(render('web-1')).toContain('web-1')
})

/**
 * Each label breaks in its own way if quoted badly: fish takes the backslash in 'a\' as escaping
 * the quote, zsh replaces =ls by a path, and {a,b} becomes two words.
 */
const LABELS = ['x;id', "it's", '$(id) `id` $HOME', 'a\\', "\\'; id #", '"; id; "', '!! * ~ {a,b}', '=ls', '-n', '']
/**
 * In the last script the opening quote comes from a default, so the quotes must be followed
 * through inserted text as well.
 */
const SCRIPTS = ['{{$NAME}}', '"{{$NAME}}"', "'{{$NAME}}'", '"$(printf %s {{$NAME}})"', "{{quote:'}}{{$NAME}}'"]

test.each(['bash', 'dash', 'zsh', 'fish'])(
  '%s prints every label, and every value from a program, unchanged',
  (program) => {
    const shell = program === 'fish' ? 'fish' : 'posix'
    const lines = LABELS.flatMap((NAME) =>
      SCRIPTS.flatMap((word) => {
        const script = `printf '<%s>' ${word}; echo`
        // The same word is rendered once with the label as a built-in variable and once as a given
        // value, since both ways have to quote alike.
        const given = renderSnippet(script.replace('$NAME', 'x'), { x: NAME }, { shell }, { quotesValues: true })
        return [renderSnippet(script, {}, { NAME, shell }), given]
      }),
    )
    // All lines go to one process. If the shell is not installed, stdout is null and the
    // comparison fails.
    const { stdout } = spawnSync(program, ['-c', lines.join('\n')], { encoding: 'utf8' })
    // Two renderings of five scripts make ten equal lines for each label. A label that was split
    // would show as extra brackets, because printf repeats its format.
    expect(stdout).toBe(LABELS.map((label) => `<${label}>\n`.repeat(2 * SCRIPTS.length)).join(''))
  },
)

test('a value from a program is a word or nothing; a default is a part of the script', () => {
  const render = (script: string, x: string, shell: 'posix' | 'other' = 'posix') =>
    renderSnippet(script, { x }, { shell }, { quotesValues: true })
  // The default "-l /" stays two words, whereas 5 replaces the default "-a" and needs no quotes,
  // so it may stand in arithmetic.
  expect(render('{{y:-l /}} {{x:-a}} $(({{x}}))', '5')).toBe('-l / 5 $((5))')
  expect(() => render('echo $(({{x}}))', 'a[$(id)]')).toThrow('The value of x for localhost cannot be inserted safely')
  expect(() => render('echo {{x}}', '; id', 'other')).toThrow('has not seen a POSIX shell')
})

/**
 * The errors name the host by NAME, hence "for web" below. The value "eval" lets one script get
 * its program from a variable.
 */
const renderGiven = (script: string, x: string) =>
  renderSnippet(script, { tool: 'eval', x }, { shell: 'posix', NAME: 'web' }, { quotesValues: true })

// Quotes last for one reading only, and here a second shell or program reads the text again.
// readerOfValue follows a value there through variables, pipes and files. With "echo … > new; mv
// new 'run'; ./run", the echo marks "new", mv passes the mark on to "run", and starting a marked
// file counts as reading it. Files are compared by the last part of their path, so /tmp/file is
// found again as "file" after a cd.
test.each([
  "sh -c 'ls {{x}}'",
  'ssh other "ls {{x}}"',
  'ssh other ls {{x}}',
  'sudo -u app bash -c "ls {{x}}"',
  'eval ls {{x}}',
  'echo {{x}} | xargs sh -c',
  "echo {{x}} | xargs -I {} sh -c 'ls {}'",
  'echo {{x}} | sh',
  "{{tool}} 'ls {{x}}'",
  'on="ssh other"; $on "ls {{x}}"',
  'on() { ssh other "$@"; }; on ls {{x}}',
  'try() { "$@" || exit; }; try ssh other "ls {{x}}"',
  'short() { echo "$1" | cut -c1-9; }; ssh other "ls $(short {{x}})"',
  'name={{x}}; case $name in w*) ssh other "ls $name";; esac',
  'dir={{x}}; eval "ls $dir"',
  'sqlite3 app.db "select \'{{x}}\'"',
  'echo "$(sh -c "ls {{x}}")"',
  'query="select {{x}}"; mysql -e "$query"',
  'echo {{x}} | sh\necho done',
  'echo {{x}} | sudo sh 2>/dev/null',
  'echo {{x}} | ssh -p 22 other',
  'echo {{x}} | ssh other "cd /srv; sh"',
  'echo {{x}} | \\sh',
  'source <(echo ls {{x}})',
  'echo ls {{x}} > file; sh file',
  'echo ls {{x}} | sudo tee -a file; sh ./file',
  "echo ls {{x}} > new; mv new 'run'; chmod +x run; ./run",
  'echo ls {{x}} > /tmp/file; cd /tmp; sh file',
  'vim -c "e {{x}}"',
  'value={{x}}; echo "it\'s $(eval "$value")"',
  'echo {{x}} | while read line; do $line; done',
  'while read line; do eval "$line"; done < <(echo {{x}})',
  'run() { $1; }; run {{x}}',
  "x={{x}}; trap 'eval $x' EXIT",
  "echo 'ls {{x}}' >> ~/.bashrc",
  'echo "* * * * * ls {{x}}" | sudo tee /etc/cron.d/file',
  '{ echo ls {{x}}; } > file; sh file',
  'to=file; echo ls {{x}} > "$to"; . ./file',
  "sh -c '$1' _ {{x}}",
  "sh -c '$@' _ {{x}}",
  "find . -exec sh -c 'ls {}' ';' -name {{x}}",
  'sed -n -e p -e {{x}} file',
  "sed -i '' 's/a/{{x}}/' file",
  "awk -v name={{x}} '{ system(name) }'",
  'flock /tmp/lock -c "ls {{x}}"',
  'GIT_SSH_COMMAND="ssh -i {{x}}" git pull',
  'echo "ls {{x}}" >> "$HOME/.bashrc"',
  'sudo watch "ls {{x}}"',
  'script -qc "ls {{x}}" /dev/null',
  "split --filter='gzip > {{x}}' file",
  'rsync -ae {{x}} source other:',
  'rsync -a source "other:/srv/{{x}}"',
  'to="other:/srv/{{x}}"; rsync -a source "$to"',
  'docker-compose exec -T web sh -c "ls {{x}}"',
  'sudo --user app -- /bin/sh -c "ls {{x}}"',
  'anything --at all /usr/bin/php8.2 -r "ls {{x}}"',
  'echo ls {{x}} | doas sh',
  'tsh ssh web "ls {{x}}"',
  'gcloud compute ssh web --command="ls {{x}}"',
  "salt '*' cmd.run 'ls {{x}}'",
  'ls -l | # a comment\n sh -c "ls {{x}}"',
])('no value is inserted where %j might read it again', (script) => {
  expect(() => renderGiven(script, 'x;id')).toThrow(/might run part of the value of x for web/)
  expect(renderGiven(script, 'a-1')).toContain('a-1')
})

// The value has only words and spaces, yet "id=1 or 1" changes the condition. The apostrophe in
// "don't" stands in a comment of SQL: if it counted as a quote, {{x}} would seem to be inside
// quotes.
test.each([
  'psql -c "delete from t where id={{x}}"',
  `psql -c "delete from t where name='$name' and id={{x}} and a='b'"`,
  `psql -c "delete from t /* don't */ where id={{x}} and a='b'"`,
  `psql -c "delete from t where a='b' -- don't\nand id={{x}} and a='b'"`,
  `sh -c "psql -c 'select {{x}}'"`,
  `psql -c "COPY t TO PROGRAM 'tar cf /backup/{{x}}'"`,
  `mariadb -e "EXECUTE IMMEDIATE 'delete from t where id={{x}}'"`,
  'sed "s/a/b/w {{x}}" file',
  'sed "s,a,{{x}}," file',
  'sed "s/$from/{{x}}/" file',
])('not even plain words are inserted where %j has no quotes around them', (script) => {
  expect(() => renderGiven(script, '1 or 1')).toThrow(/might run part of the value of x for web/)
})

test.each([
  'count={{x}}; echo $((count + 1))',
  '[[ {{x}} -gt 5 ]] && echo more',
  'value={{x}}; list[value]=1',
  'value={{x}}; echo "${value@P}"',
  'value={{x}}; read "$value"',
  'read -p "echo {{x}}" answer',
  'printf %d {{x}}',
  'printf "%s %d" a {{x}}',
  'x={{x}}; exit "$x"',
  'x={{x}}; export "$x"',
  'x={{x}}; declare -n other=$x',
  'x={{x}}; [ -t "$x" ]',
  'x={{x}}; echo "${@:$x}"',
  'x={{x}}; y=$x; HISTSIZE=$y',
  'BASH_ENV={{x}} bash file',
  'PS4={{x}}; set -x',
])('%j evaluates a value, so no command may stand in it', (script) => {
  // Bash evaluates the index of an array in arithmetic and runs a command in it, even if the value
  // came from a quoted variable. "5 GB" holds no command and is accepted.
  expect(() => renderGiven(script, 'x[$(id)]')).toThrow(/might run part of the value of x for web/)
  expect(() => renderGiven(script, 'x[`id`]')).toThrow(/might run part of the value of x for web/)
  expect(renderGiven(script, '5 GB')).toContain("'5 GB'")
})

// Inside quotes, the value closes them, brings its own and opens them again: "look at {{x}}"
// becomes "look at "'a b'"". An option is accepted after "--", and so is "-5", as a number is not
// taken for an option.
test.each([
  ["echo 'hello {{x}}'", 'a b', "echo 'hello ''a b'''"],
  ['find . -name {{x}} | wc -l', 'a b', "find . -name 'a b' | wc -l"],
  ['echo `date`; cp -r {{x}} .', 'a b', "echo `date`; cp -r 'a b' ."],
  ['echo "look at {{x}}"', 'a b', `echo "look at "'a b'""`],
  ["sudo sed -i.bak -e 's/a$/b/' /srv/{{x}}", 'a b', "sudo sed -i.bak -e 's/a$/b/' /srv/'a b'"],
  ["ls {{x}} | awk -F: '{print $1}' | sort", 'a b', "ls 'a b' | awk -F: '{print $1}' | sort"],
  ["rsync -az -e 'ssh -p 22' {{x}}/ other:/srv/", 'a b', "rsync -az -e 'ssh -p 22' 'a b'/ other:/srv/"],
  ["docker exec -u app web grep 'in {{x}}' log", 'a b', "docker exec -u app web grep 'in ''a b''' log"],
  ['sudo sh -c \'ls "$1"\' _ {{x}}', 'a b', "sudo sh -c 'ls \"$1\"' _ 'a b'"],
  ['systemctl reload ssh; mysql app < {{x}}', 'a b', "systemctl reload ssh; mysql app < 'a b'"],
  ['curl -s {{x}} | python3 -m json.tool', 'http://a/?b&c', "curl -s 'http://a/?b&c' | python3 -m json.tool"],
  ['bash backup.sh "$HOME/{{x}}" # not with ssh', 'a b', `bash backup.sh "$HOME/"'a b'"" # not with ssh`],
  ['unknown {{x}} --name="{{x}}"', 'a b', `unknown 'a b' --name=""'a b'""`],
  ['tar cf a.tar -- {{x}}', '--to-command=id', "tar cf a.tar -- '--to-command=id'"],
  ['tail -n {{x}} log', '-5', "tail -n '-5' log"],
  ['url={{x}}; cp {{y:a}} "$url"', 'a b', `url='a b'; cp a "$url"`],
  ['tar xf {{x}}', 'a --to-command=id', "tar xf 'a --to-command=id'"],
  ['sudo vim /etc/{{x}}', 'a b', "sudo vim /etc/'a b'"],
  ['vim -- {{x}}', '+!id', "vim -- '+'\\!'id'"],
  ['cp run /tmp; sh /tmp/run {{x}}', 'a b', "cp run /tmp; sh /tmp/run 'a b'"],
  ['while read -r line; do echo "$line"; done < {{x}}', 'a b', `while read -r line; do echo "$line"; done < 'a b'`],
  ["git commit -m 'Fix: {{x}}'", 'it; at last', "git commit -m 'Fix: ''it; at last'''"],
  ['sed "s/^Name .*/Name {{x}}/" file', 'Zoë Li', `sed "s/^Name .*/Name "'Zoë Li'"/" file`],
  [`psql -c "select '{{x}}'"`, 'Zoë Li', `psql -c "select '"'Zoë Li'"'"`],
  [
    `sqlite3 a.db "update t set a='on {{x}}' where b='c'"`,
    'a b',
    `sqlite3 a.db "update t set a='on "'a b'"' where b='c'"`,
  ],
])('%j takes %j as a word', (script, x, rendered) => {
  expect(renderSnippet(script, { x }, { shell: 'posix' }, { quotesValues: true })).toBe(rendered)
})

// Shells occur here, but none reads the value as code. In "echo {{x}} | ssh backup "cat >> log""
// the remote command is given, so the input is only data.
test.each([
  'psql --version; PGPASSWORD={{x}} psql -c "select 1"; echo "counted for {{x}}"',
  String.raw`if (( use > 90 )); then curl -d "{\"text\": \"{{x}}\"}" https://example.com; n=$((n+1)); fi`,
  '[[ $(nproc) -gt 4 ]] && echo "{{x}} big"',
  'df -h | while read -r line; do echo "{{x}}: $line"; done',
  'crontab -l; ssh backup uptime; eval "$(ssh-agent)"; ./notify.sh "Backup of {{x}} done"',
  'name="{{x}}"; for file in "/srv/$name"/*; do gzip "$file"; done; trap \'rm -r "$name"\' EXIT',
  'log() { echo "$(date) $1" >> /var/log/runs; }; log "on {{x}}"; bash deploy.sh',
  'count=$(find {{x}} | wc -l); if (( count > 5 )); then find {{x}} -print0 | xargs -0 rm --; fi',
  'echo {{x}} | tee log; docker exec -it {{x}} bash; bash "/srv/{{x}}/deploy.sh"; $SUDO useradd -s /bin/bash "{{x}}"',
  'dump="/backup/{{x}}.sql"; psql app < "$dump"; ssh other "loaded $(du -h "$dump")"',
  'log() { echo "$1"; }; log {{x}}; use=$(df / | awk \'{print $5}\'); if (( use > 90 )); then log full; fi',
  'try() { "$@" || echo "failed: $*"; }; try systemctl restart {{x}}',
  'tar cz {{x}} | ssh -p 22 backup "cat > /backup/a.tgz"',
  'echo {{x}} | tee log; ssh backup uptime; journalctl -u ssh --since {{x}}; docker exec php grep -r {{x}} /app',
  'cp -a /etc/ssh {{x}}; echo {{x}} | python3 notify.py; echo {{x}} | ssh backup "cat >> log"; GIT_PAGER=cat git log {{x}}',
  'for n in 1 2; do ssh "web$n" uptime; done; ps | bash -c \'grep "$1" | wc -l\' _ {{x}}; sqlite3 {{x}} "select 1"',
  'useradd -m -s /bin/bash -c {{x}} anna; rsync -a -e ssh backup:/srv {{x}}; python3 tool.py -e {{x}}',
])('%j takes any value, since no command in it reads one again', (script) => {
  const render = (x: string) => renderSnippet(script, { x }, { shell: 'posix' }, { quotesValues: true })
  expect(render("Anna's $(id)")).toContain("$(id)'")
})

// Quotes do not help here, because tar gets the same word with or without them. Only text in
// front, such as "./", keeps it from being an option.
test('a value never becomes an option', () => {
  const render = (word: string) =>
    renderSnippet(`tar cf a.tar ${word}`, {}, { NAME: '--to-command=id', shell: 'posix' })
  expect(() => render('{{$NAME}}')).toThrow('take it for an option')
  expect(() => render('"{{$NAME}}"')).toThrow('take it for an option')
  expect(() => render('.; f="{{$NAME}}"; tar cf b.tar "$f"')).toThrow('take it for an option')
  expect(render('./{{$NAME}}')).toContain('./')
  expect(() => renderSnippet('vim {{$NAME}}', {}, { NAME: '+!id', shell: 'posix' })).toThrow('take it for an option')
})

// Without quotes around $file, "a.tar --to-command=id" becomes two words, the second an option. In
// "a - b" the hyphen stands alone and is harmless.
test.each([
  'file={{x}}; tar xf $file',
  'for file in {{x}}; do tar xf $file; done',
  'set -- {{x}}; tar xf $1',
  'tar xf $(basename {{x}})',
  'unpack() { tar xf $1; }; unpack {{x}}',
  'echo {{x}} | while read file; do tar xf $file; done',
  'echo {{x}} | xargs tar xf',
  "sh -c 'tar xf $1' _ {{x}}",
])('where %j might split a value, it has no option', (script) => {
  const render = (x: string) => renderSnippet(script, { x }, { shell: 'posix' }, { quotesValues: true })
  expect(() => render('a.tar --to-command=id')).toThrow('take it for an option')
  expect(render('a - b')).toContain("'a - b'")
})

test('a backslash before an unquoted value applies to it, so the quote after the value is not escaped', () => {
  const builtins = { NAME: 'x;id', PORT: '22', shell: 'posix' } as const
  // The backslash escapes only the first 2 of the port, so the next quote really opens. If it were
  // taken as escaped, x;id would be treated as unquoted.
  expect(renderSnippet("{{v:\\}}{{$PORT}}'{{$NAME}}'", {}, builtins)).toBe("\\22'''x;id'''")
})

test('searching unclosed references takes linear time', () => {
  // A search that ran to the end of the line from each of the 50,000 openings would take quadratic
  // time. The reference on the next line must still be found.
  const script = '{{a:'.repeat(50_000)
  expect(renderSnippet(`${script}\n{{b:1}}`, {})).toBe(`${script}\n1`)
})
