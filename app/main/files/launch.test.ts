/*
 * Checks which command line opens a file on each platform; the Windows search runs against a
 * made-up path and file list.
 */
import { expect, test } from 'vitest'
import { launchCommand, windowsProgram } from './launch.ts'

const PROGRAMS = ['C:\\a\\code.cmd', 'C:\\b\\code.exe', 'C:\\b\\vim.exe', 'C:\\b\\vim.bat']
const find = (app: string) => windowsProgram(app, { Path: 'C:\\a;;C:\\b' }, (path) => PROGRAMS.includes(path))

test('on Windows a program name is searched in the path, and a batch file never starts', () => {
  // Without PATHEXT the default order applies, so vim.exe is found before vim.bat. A name with an
  // extension or a folder is not searched.
  expect(['vim', 'ed', 'vim.exe', 'C:\\b\\vim'].map(find)).toEqual(['C:\\b\\vim.exe', 'ed', 'vim.exe', 'C:\\b\\vim'])
  // The first hit counts: C:\a\code.cmd is refused although C:\b has a code.exe.
  expect(() => find('code')).toThrow('C:\\a\\code.cmd is a script')
  expect(() => find('edit.BAT')).toThrow('edit.BAT is a script')
})

test('only on macOS, an application may be a folder', () => {
  expect(launchCommand('darwin', 'Notes.app', '/a')).toEqual(['open', '-a', 'Notes.app', '/a'])
  expect(launchCommand('linux', 'Notes.app', '/a')).toEqual(['Notes.app', '/a'])
})
