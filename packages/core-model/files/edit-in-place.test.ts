/*
 * Checks the local names and extensions of remote files, and the choice of a program for an
 * extension.
 */
import { expect, test } from 'vitest'
import { appForExtension, extensionOf, safeLocalName, withAppForExtension } from './edit-in-place.ts'

test.each([
  ['con.txt', '_con.txt', 'txt'],
  ['a:b?\n.TXT', 'a_b__.TXT', 'txt'],
  ['run.exe. ', 'run.exe', 'exe'],
  ['.bashrc', '.bashrc', 'bashrc'],
  ['..', 'file', ''],
])('%j is saved locally as %j', (remote, local, ext) => {
  expect([safeLocalName(remote), extensionOf(local)]).toEqual([local, ext])
})

test('an extension has one program, regardless of its case or a leading dot', () => {
  // The blank `sh` entry is skipped, so `.SH` answers. Setting a program then removes both
  // spellings and leaves one.
  const apps = { sh: ' ', '.SH': ' vim ', '.': 'ed' }
  expect(['sh', '', 'md'].map((ext) => appForExtension(apps, ext))).toEqual(['vim', undefined, undefined])
  expect(withAppForExtension(apps, 'sh', 'nano')).toEqual({ '.': 'ed', '.sh': 'nano' })
})
