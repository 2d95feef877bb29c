import { expect, test } from 'vitest'
import { encodeLabel } from './host-address.ts'

// Examples of RFC 3492, section 7.1, and common names.
test.each([
  ['münchen', 'mnchen-3ya'],
  ['ليهمابتكلموشعربي؟', 'egbpdaj6bu4bxfgehfvwxn'],
  ['他们为什么不说中文', 'ihqwcrb4cv8a8dqg056pqjye'],
  ['3年b組金八先生', '3b-ww4c5e180e575a65lsy2b'],
])('%s is encoded as %s', (label, encoded) => expect(encodeLabel(label)).toBe(encoded))
