import { expect, test } from 'vitest'
import { canonicalJson } from './canonical-json.ts'

test.each([
  [{ b: 1, a: 2, c: undefined }, '{"a":2,"b":1}'],
  [{ a: null, B: {}, _: [], Z: [{ y: 1, x: -0 }] }, '{"B":{},"Z":[{"x":0,"y":1}],"_":[],"a":null}'],
  [{ 10: 1, 9: 2, a: 3 }, '{"10":1,"9":2,"a":3}'],
  // Sorted by UTF-16 code units, not by code points.
  [{ '\ue000': 1, '😀': 2 }, '{"😀":2,"\ue000":1}'],
  ['é\u001f\ud800/\u2028', '"é\\u001f\\ud800/\u2028"'],
])('%j is written as %s', (value, text) => expect(canonicalJson(value)).toBe(text))
