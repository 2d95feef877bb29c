import { expect, test } from 'vitest'
import { BackupDevice } from './snapshot-records.ts'

test.each([
  [{ image: '', opacity: 5, blur: 20 }, true],
  [{ image: 'ab==', opacity: 100, blur: 0 }, true],
  [{ image: 'ab==', opacity: 4, blur: 0 }, false],
  [{ image: 'ab==', opacity: 5, blur: 21 }, false],
  [{ image: 'a-_=', opacity: 5, blur: 0 }, false],
  [{ image: 'a===', opacity: 5, blur: 0 }, false],
  [{ image: 'a'.repeat(11_184_813), opacity: 5, blur: 0 }, false],
])('case %# of a background in a backup', (terminalBackground, isValid) => {
  expect(BackupDevice.safeParse({ terminalBackground }).success).toBe(isValid)
})
