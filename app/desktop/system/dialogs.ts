import { spawn } from 'node:child_process'
import { statSync } from 'node:fs'
import { text } from 'node:stream/consumers'
import type { MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from '../desktop-shell.ts'

export const DIALOG_PROGRAM = 'zenity'
/** A file name may contain any character, even line breaks, but no path has two slashes in a row. */
const SEPARATOR = '\n//'
const CANCELLED = 1

export interface DialogPlace {
  /** Attaches the dialog of this process to the window that it belongs to. */
  tie?: (pid: number) => void
  /** Closes the dialog, as if cancelled. */
  signal: AbortSignal
}

export async function openDialog(options: OpenDialogOptions, place: DialogPlace): Promise<string[]> {
  const args = [...fileArguments(options), `--separator=${SEPARATOR}`]
  if (options.folder) args.push('--directory')
  if (options.multiple) args.push('--multiple')
  return (await show(args, place)).split(SEPARATOR).filter(Boolean)
}

export async function saveDialog(options: SaveDialogOptions, place: DialogPlace): Promise<string | null> {
  return (await show([...fileArguments(options), '--save', '--confirm-overwrite'], place)) || null
}

/** For when there is no window to draw the box in. */
export async function messageBox(options: MessageBoxOptions, place: DialogPlace): Promise<number> {
  const { title, message, detail, buttons, defaultId, cancelId } = options
  // The first button has the focus. A single underscore would mark an access key.
  const labels = buttons.map((label) => label.replaceAll('_', '__'))
  const ordered = [...labels.slice(defaultId, defaultId + 1), ...labels.toSpliced(defaultId, 1)]
  const args = ['--question', '--switch', '--no-markup', `--title=${title}`]
  args.push(
    `--text=${detail ? `${message}\n\n${detail}` : message}`,
    ...ordered.map((label) => `--extra-button=${label}`),
  )
  const chosen = labels.indexOf(
    await show(args, { ...place, signal: AbortSignal.any([place.signal, options.signal ?? place.signal]) }),
  )
  return chosen < 0 ? cancelId : chosen
}

function fileArguments({ title, defaultPath, filters = [] }: SaveDialogOptions): string[] {
  const args = ['--file-selection']
  if (title) args.push(`--title=${title}`)
  // Without the slash it starts in the folder above.
  if (defaultPath) args.push(`--filename=${defaultPath}${isFolder(defaultPath) ? '/' : ''}`)
  for (const { name, extensions } of filters)
    args.push(`--file-filter=${name.replaceAll('|', ' ')} | ${extensions.flatMap(patterns).join(' ')}`)
  return args
}

function patterns(extension: string): string[] {
  return extension === '*' ? ['*'] : [`*.${extension.toLowerCase()}`, `*.${extension.toUpperCase()}`]
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

function hasUtf8({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): boolean {
  return /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')
}

/** What was chosen; empty when nothing was. */
async function show(args: string[], place: DialogPlace, isOwnLocale = hasUtf8(process.env)): Promise<string> {
  const { tie, signal } = place
  // In a locale without UTF-8, the program refuses arguments with non-ASCII characters.
  const env = isOwnLocale ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' }
  const child = spawn(DIALOG_PROGRAM, args, { env, signal, stdio: ['ignore', 'pipe', 'pipe'] })
  if (child.pid) tie?.(child.pid)
  const ended = new Promise((resolve) =>
    child.once('error', resolve).once('exit', (code, endedBy) => resolve(endedBy ?? code)),
  )
  const [status, chosen, complaints] = await Promise.all([ended, text(child.stdout), text(child.stderr)])
  if (signal.aborted) return ''
  if (status === 0 || (status === CANCELLED && !/open display/.test(complaints))) return chosen.replace(/\n$/, '')
  // A remote login passes on the name of the other computer's locale, which may not be installed here.
  if (isOwnLocale && complaints.includes('Locale not supported')) return show(args, place, false)
  // Whatever else a killed program has printed is no reason.
  const reason = typeof status === 'string' ? status : complaints.trim() || String(status)
  throw new Error(`${DIALOG_PROGRAM} could not show the dialog: ${reason}`)
}
