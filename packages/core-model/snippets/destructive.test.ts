/*
 * Runs the detector on commands that it must report as a danger, as a warning or not at all. Whole
 * results are compared, so the reasons here must match the detector's wording exactly.
 */
import { expect, test } from 'vitest'
import { detectDestructive } from './destructive.ts'

const ROOT = 'Recursive delete of the root filesystem'
const DISK = 'Redirects output onto a block device'
const CHMOD = 'Recursive chmod 777 on the root filesystem'
const MKFS = 'Formats a filesystem (mkfs)'
const DD = 'Writes raw data to a device (dd of=/dev/…)'

// Covers the ways to write the same command: split options, quotes, prefixes, full paths and
// several commands in one text. In the case with `reboot` on the first line, the later danger wins
// over the warning.
test.each([
  ['rm -rf /', ROOT],
  ['rm -r -f /*', ROOT],
  ['rm -rf -- /', ROOT],
  ['sudo rm -rf "/"', ROOT],
  ['FOO=1 env -i /usr/bin/rm -R /.', ROOT],
  ['ls; rm -rf /', ROOT],
  ['true || rm -rf /', ROOT],
  ['reboot\nrm -rf /', ROOT],
  ['rm --no-preserve-root x', 'rm with --no-preserve-root'],
  ['chmod -R 777 /', CHMOD],
  ['chmod 777 --recursive /*', CHMOD],
  ['dd if=x of=/dev/null', DD],
  ['mkfs.ext4 /dev/sdb1', MKFS],
  ['/sbin/mkfs -t ext4 x', MKFS],
  ['echo x > /dev/sda', DISK],
  ['cat a 2>/dev/nvme0n1', DISK],
  ['echo x >>/dev/mmcblk0', DISK],
  [':(){ :|:& };:', 'Fork bomb'],
  [': ( ) { : | : & } ; :', 'Fork bomb'],
])('%j is a danger: %s', (text, reason) => expect(detectDestructive(text)).toEqual({ level: 'danger', reason }))

// Of two warnings, the first in the text is reported.
test.each([
  ['reboot; shutdown -h now', 'reboot'],
  ['sudo poweroff', 'poweroff'],
])('%j stops the machine', (text, name) => {
  expect(detectDestructive(text)).toEqual({ level: 'warn', reason: `Stops or restarts the machine (${name})` })
})

// Near misses. In `sudo -u admin rm -rf /` the word `admin` counts as the command, and after `--`
// the word `-r` is a file name.
test.each([
  'rm -rf /tmp',
  'rm -rf //',
  'rm -rf ./',
  'rm -- --no-preserve-root',
  'rm -- -r /',
  'sudo -u admin rm -rf /',
  'echo rm -rf /',
  "bash -c 'rm -rf /'",
  'systemctl reboot',
  'chmod -r 777 /',
  'chmod -R 0777 /',
  'chmod -R 777 /srv',
  'echo x > /dev/null',
  '',
  ';;',
])('%j is neither', (text) => expect(detectDestructive(text)).toEqual({ level: null, reason: null }))
