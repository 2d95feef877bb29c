import { expect, test } from 'vitest'
import { detectDestructive } from './destructive.ts'

test.each([
  ['rm -rf /', 'deletesRoot'],
  ['rm -r -f /*', 'deletesRoot'],
  ['rm -rf -- /', 'deletesRoot'],
  ['sudo rm -rf "/"', 'deletesRoot'],
  ['FOO=1 env -i /usr/bin/rm -R /.', 'deletesRoot'],
  ['ls; rm -rf /', 'deletesRoot'],
  ['true || rm -rf /', 'deletesRoot'],
  ['reboot\nrm -rf /', 'deletesRoot'],
  ['rm --no-preserve-root x', 'noPreserveRoot'],
  ['chmod -R 777 /', 'opensRoot'],
  ['chmod 777 --recursive /*', 'opensRoot'],
  ['dd if=x of=/dev/null', 'rawWrite'],
  ['mkfs.ext4 /dev/sdb1', 'formats'],
  ['/sbin/mkfs -t ext4 x', 'formats'],
  ['echo x > /dev/sda', 'ontoDisk'],
  ['cat a 2>/dev/nvme0n1', 'ontoDisk'],
  ['echo x >>/dev/mmcblk0', 'ontoDisk'],
  [':(){ :|:& };:', 'forkBomb'],
  [': ( ) { : | : & } ; :', 'forkBomb'],
])('%j is a danger: %s', (text, reason) => expect(detectDestructive(text)).toEqual({ level: 'danger', reason }))

test.each(['reboot; shutdown -h now', 'sudo poweroff'])('%j stops the machine', (text) =>
  expect(detectDestructive(text)).toEqual({ level: 'warn', reason: 'stopsMachine' }),
)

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
