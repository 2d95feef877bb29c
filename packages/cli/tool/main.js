import { readFileSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { text as readAll } from 'node:stream/consumers'
import { parseArgs } from 'node:util'
import { ask } from './ask.js'
import { FAILED, Failure, messageOf, WRONG_USAGE } from './failure.js'
import { HELP } from './help.js'

/** After this time a message says where to look: a host that needs a password asks for it in the application. */
const PATIENCE_MS = 5000

/** @typedef {ReturnType<typeof readArguments>['options']} Options */
/** @typedef {(operands: string[], options: Options) => unknown} Command */

/** @type {Record<string, Command>} */
const COMMANDS = {
  async hosts(operands, options) {
    expectOperands(operands, 0, 'hosts')
    const { hosts, leftOut } = await ask(tokenOf(options), 'hosts.list', {})
    for (const { label, address, id } of hosts) print([label, address, id].map(plain).join('\t'))
    if (leftOut > 0) tell(`${leftOut} more not listed: their team's policy keeps them inside Velmarch.`)
  },

  async connect(operands, options) {
    const [host] = expectOperands(operands, 1, 'connect HOST')
    const { label } = await ask(tokenOf(options), 'terminal.open', { host })
    tell(`Opening ${label} in Velmarch.`)
  },

  async run(operands, options) {
    const usage = 'run SNIPPET --hosts HOST[,HOST]'
    const [snippet] = expectOperands(operands, 1, usage)
    const hosts = (options.hosts ?? []).flatMap((list) => list.split(',')).filter((host) => host !== '')
    if (hosts.length === 0) throw wrong(`No hosts given. Usage: velmarch-cli ${usage}`)
    const args = { snippet, hosts, vars: await variables(options) }
    const { hosts: results } = await withWaitingNotice(ask(tokenOf(options), 'snippet.run', args))
    for (const result of results) report(result, results.length > 1)
  },

  async cp(operands, options) {
    const [source = '', target = ''] = expectOperands(operands, 2, 'cp HOST:FILE FOLDER, or cp FILE HOST:[FOLDER]')
    const [from, to] = [remote(source), remote(target)]
    if (Boolean(from) === Boolean(to)) throw wrong('One side must be HOST:PATH, and the other a local path')
    if (from?.remotePath === '') throw wrong('No file given: use HOST:FILE')
    const { overwrite = false } = options
    const { path, skipped } = await withWaitingNotice(
      from
        ? ask(tokenOf(options), 'sftp.get', { ...from, localDir: folderAt(target), overwrite })
        : ask(tokenOf(options), 'sftp.put', {
            host: to?.host,
            localPath: join(folderAt(dirname(resolve(source))), basename(resolve(source))),
            remoteDir: to?.remotePath || '~',
            overwrite,
          }),
    )
    if (skipped)
      throw new Failure(FAILED, `${path} already exists and was not replaced. To replace it, use --overwrite.`)
    print(plain(path))
  },

  async whoami(operands, options) {
    expectOperands(operands, 0, 'whoami')
    const { name, scopes, expiresAt, folder } = await ask(tokenOf(options), 'whoami', {})
    print(`name\t${plain(name)}`)
    print(`may\t${scopes.join(', ')}`)
    print(`expires\t${new Date(expiresAt).toISOString()}`)
    if (folder !== null) print(`folder\t${plain(folder)}`)
  },

  help: () => process.stdout.write(HELP),

  version() {
    // As text, since this also runs on a Node.js that cannot import TypeScript.
    const file = readFileSync(new URL('../../core-model/version.ts', import.meta.url), 'utf8')
    print(`Velmarch ${/VERSION = '(.+)'/.exec(file)?.[1]}`)
  },
}

process.stdout.on('error', (error) => {
  // The reader has closed the pipe, as in `velmarch-cli hosts | head`. A shell reports the same exit status.
  if ('code' in error && error.code === 'EPIPE') process.exit(141)
  tell(`Cannot write the output: ${error.message}`)
  process.exit(FAILED)
})
try {
  const { command, operands, options } = readArguments()
  const run = Object.hasOwn(COMMANDS, command) ? COMMANDS[command] : undefined
  if (!run) throw wrong(`Unknown command: ${command}`)
  await run(operands, options)
} catch (error) {
  tell(messageOf(error))
  process.exitCode = error instanceof Failure ? error.status : FAILED
}

function readArguments() {
  try {
    const { values: options, positionals } = parseArgs({
      allowPositionals: true,
      options: {
        hosts: { type: 'string', multiple: true },
        var: { type: 'string', multiple: true },
        'var-file': { type: 'string', multiple: true },
        overwrite: { type: 'boolean' },
        'token-file': { type: 'string' },
        help: { type: 'boolean', short: 'h' },
        version: { type: 'boolean' },
      },
    })
    const [command = 'help', ...operands] = positionals
    const question = (options.help && 'help') || (options.version && 'version')
    return { command: question || command, operands, options }
  } catch (error) {
    // Removes advice about arguments that begin with a dash.
    throw wrong(messageOf(error).replace(/\.\s.*/s, ''))
  }
}

/**
 * @param {string[]} operands
 * @param {number} count
 * @param {string} usage
 */
function expectOperands(operands, count, usage) {
  if (operands.length !== count) throw wrong(`Usage: velmarch-cli ${usage}`)
  return operands
}

/** @param {string} message */
function wrong(message) {
  return new Failure(WRONG_USAGE, `${message}. See \`velmarch-cli help\`.`)
}

/**
 * The token is never an argument, because all users of the computer can read those.
 * @param {Options} options
 */
function tokenOf(options) {
  const file = options['token-file']
  if (file !== undefined) return readToken(file)
  const token = process.env['VELMARCH_TOKEN']?.trim()
  if (!token)
    throw wrong('No token given. Create one in Settings › CLI tokens, then set VELMARCH_TOKEN or use --token-file')
  return token
}

/** @param {string} file */
function readToken(file) {
  let isOpen, token
  try {
    isOpen = process.platform !== 'win32' && (statSync(file).mode & 0o077) !== 0
    token = readFileSync(file, 'utf8').trim()
  } catch (error) {
    throw new Failure(WRONG_USAGE, `Cannot read the token file: ${messageOf(error)}`)
  }
  if (isOpen) throw new Failure(WRONG_USAGE, `Other users can read ${file}. Run \`chmod 600\` on it first.`)
  return token
}

/** @param {Options} options */
async function variables({ var: given = [], 'var-file': files = [] }) {
  const texts = given.map((text) => named(text, '--var takes NAME=VALUE'))
  const sources = files.map((text) => named(text, '--var-file takes NAME=FILE'))
  if (sources.filter(([, file]) => file === '-').length > 1)
    throw wrong('Only one value can be read from standard input')
  const values = await Promise.all(sources.map(([, file]) => valueIn(file)))
  return Object.fromEntries([...texts, ...sources.map(([name], at) => [name, values[at]])])
}

/**
 * @param {string} text
 * @param {string} usage
 * @returns {[name: string, value: string]}
 */
function named(text, usage) {
  const at = text.indexOf('=')
  if (at < 0) throw wrong(`${usage}, not ${text}`)
  return [text.slice(0, at), text.slice(at + 1)]
}

/**
 * Other users of the computer can read the arguments of a command, so a password comes this way.
 * @param {string} file
 */
async function valueIn(file) {
  try {
    const value = file === '-' ? await readAll(process.stdin) : readFileSync(file, 'utf8')
    return value.replace(/\r?\n$/, '')
  } catch (error) {
    throw new Failure(WRONG_USAGE, `Cannot read the value: ${messageOf(error)}`)
  }
}

/**
 * Parses "host:path" like scp: a colon before the first slash separates the two, except after a drive letter.
 * @param {string} text
 */
function remote(text) {
  if (isAbsolute(text)) return undefined
  const [, host, remotePath = ''] = /^([^/:]+):(.*)$/s.exec(text) ?? []
  return host === undefined ? undefined : { host, remotePath }
}

/**
 * The application knows a token's folder by its real path, and does not follow links.
 * @param {string} path
 */
function folderAt(path) {
  try {
    return realpathSync(path)
  } catch {
    return resolve(path)
  }
}

/**
 * An application that still runs while it is updated does not yet tell the two streams apart.
 * @param {{ label: string, status: string, exitCode: number | null, output: string, stdoutLength?: number,
 *   stderrLength?: number, truncated: boolean, error?: string }} result
 * @param {boolean} isNamed
 */
function report({ label, status, exitCode, output, stdoutLength, stderrLength = 0, truncated, error }, isNamed) {
  const name = plain(label)
  /** @param {string} text */
  const linesOf = (text) => {
    const lines = text.replace(/\n$/, '').split('\n')
    return text === '' ? '' : `${lines.map((line) => (isNamed ? `${name}: ${line}` : line)).join('\n')}\n`
  }
  const printed = output.slice(0, stdoutLength)
  process.stdout.write(isNamed ? linesOf(printed) : printed)
  process.stderr.write(linesOf(output.slice(output.length - stderrLength)))
  if (truncated) {
    tell(`${name}: the output is incomplete: it was too long or is not valid UTF-8`)
    process.exitCode = FAILED
  }
  if (status === 'done') return
  tell(`${name}: ${error ?? (exitCode === null ? status : `exit status ${exitCode}`)}`)
  process.exitCode = FAILED
}

/**
 * @template Value
 * @param {Promise<Value>} answer
 */
async function withWaitingNotice(answer) {
  const timer = setTimeout(
    () => tell('Still waiting. Velmarch may be asking you something in its window.'),
    PATIENCE_MS,
  )
  return answer.finally(() => clearTimeout(timer))
}

/**
 * Removes control characters: names may come from shared vaults and errors from hosts, and must not control the terminal.
 * @param {string} text
 */
function plain(text) {
  return text.replace(/[\u0000-\u001f\u007f-\u009f\u202a-\u202e\u2066-\u2069]/g, '')
}

/** @param {string} text */
function print(text) {
  process.stdout.write(`${text}\n`)
}

/** @param {string} message */
function tell(message) {
  process.stderr.write(`velmarch-cli: ${plain(message)}\n`)
}
