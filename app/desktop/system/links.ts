import { copyFile, mkdir, readFile, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { Links } from '../desktop-shell.ts'
import { TaskQueue } from '../task-queue.ts'
import { outputOf } from './programs.ts'
import { configFolder } from './user.ts'

const SCHEME = /^[a-z][a-z0-9+.-]*$/

/** Links on Linux: a hidden desktop entry for each scheme, made its default. */
export class DesktopLinks implements Links {
  readonly #application: string
  readonly #command: string[]
  /** All defaults are in one file, which each change rewrites. */
  readonly #tasks = new TaskQueue()

  constructor(application: string, command: string[]) {
    this.#application = application
    this.#command = command
  }

  register(scheme: string): Promise<boolean> {
    return this.#attempt(scheme, async (entry, type) => {
      await Promise.all([entriesFolder(), configFolder()].map((folder) => mkdir(folder, { recursive: true })))
      const lines = [
        '[Desktop Entry]',
        'Type=Application',
        `Name=${this.#application}`,
        // Once the application is removed, the system ignores the entry, which stays in the person's folder.
        `TryExec=${this.#command[0]}`,
        `Exec=${this.#command.map(quote).join(' ')} %u`,
        `MimeType=${type};`,
        `StartupWMClass=${this.#application}`,
        'NoDisplay=true',
      ]
      await writeFile(join(entriesFolder(), entry), `${lines.join('\n')}\n`)
      await outputOf('xdg-mime', 'default', entry, type)
      return isDefault(entry, type)
    })
  }

  remove(scheme: string): Promise<boolean> {
    return this.#attempt(scheme, async (entry, type) => {
      await rm(join(entriesFolder(), entry))
      // The person's defaults for everything else are in this file, too, which may be a link into their own folder.
      const file = await realpath(defaultsFile())
      const lines = (await readFile(file, 'utf8')).split('\n')
      const kept = lines.filter((line) => line.replace(/;$/, '') !== `${type}=${entry}`).join('\n')
      const beside = `${file}.${this.#application}`
      // The copy has the file's mode.
      await copyFile(file, beside)
      await writeFile(beside, kept, { flush: true })
      await rename(beside, file)
      return true
    })
  }

  isOurs(scheme: string): Promise<boolean> {
    return this.#attempt(scheme, isDefault)
  }

  async #attempt(scheme: string, work: (entry: string, type: string) => Promise<boolean>): Promise<boolean> {
    if (!SCHEME.test(scheme)) return false
    const entry = `${this.#application}-${scheme}.desktop`
    // Whatever is missing, a program or a file, the result is false.
    return this.#tasks.run(() => work(entry, `x-scheme-handler/${scheme}`)).catch(() => false)
  }
}

/** Reads what `xdg-mime` writes. Asking that program would start fifty others, also at each start of the application. */
async function isDefault(entry: string, type: string): Promise<boolean> {
  const sections = (await readFile(defaultsFile(), 'utf8')).split(/^(?=\[)/m)
  const defaults = sections.find((section) => section.startsWith('[Default Applications]'))
  return defaults?.split('\n').some((line) => line.split(';')[0] === `${type}=${entry}`) ?? false
}

const defaultsFile = (): string => join(configFolder(), 'mimeapps.list')

function entriesFolder(): string {
  return join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local', 'share'), 'applications')
}

/**
 * Quotes only where needed, since xdg-open itself does not parse quotes. Backslashes are unescaped twice: in the value,
 * then in the argument.
 */
function quote(word: string): string {
  if (/^[\w/.,:=+@-]+$/.test(word)) return word
  const quoted = `"${word.replaceAll(/["`$\\]/g, '\\$&')}"`
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('%', '%%')
}
