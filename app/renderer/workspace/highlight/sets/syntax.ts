/*
 * Marks the syntax of configuration and command lines: keys with their literals, quoted strings,
 * options and assignments.
 */
import { type RuleSet, scan } from '../claims.ts'

const JSON_KEY = /("(?:[^"\\]|\\.){1,120}")\s*:/g
const YAML_KEY = /^(\s*(?:- )?)([A-Za-z_][\w.\-/]{0,80}):(?= |$)/
const CAPTION_KEY = /^( +)([A-Z][\w-]*(?: [A-Z][\w-]*){1,2}):(?= |$)/
const LITERAL = /(?<![\w\-./"])(?:true|false|null)(?![\w\-./"])/g

/** The keys of JSON, YAML and indented lists. */
export const data: RuleSet = (text, claims) => {
  // Remembered so that the last step can tell whether this call has claimed a key.
  const before = claims.spans.length
  if (/" ?:/.test(text)) for (const { index, 1: key = '' } of scan(JSON_KEY, text)) claims.add(index, key.length, 'key')
  const [, indent = '', key = ''] = YAML_KEY.exec(text) ?? CAPTION_KEY.exec(text) ?? []
  claims.add(indent.length, key.length, 'key')
  // Without a key, "true" is an ordinary word.
  if (claims.spans.length > before) claims.addMatches(LITERAL, text, 'number')
}

const QUOTED = /(?<![\w\\])(?:"(?:[^"\\]|\\.){0,200}"|'(?:[^'\\]|\\.){0,200}'|`[^`]{1,200}`)(?!\w)/g

export const strings: RuleSet = (text, claims) => {
  for (const { index, 0: quoted } of scan(QUOTED, text)) claims.fill(index, quoted.length, 'string')
}

const LONG_FLAG = /(?<![\w-])--[A-Za-z][\w-]*/g
/**
 * Only an option at the start of an indented line counts, as in help texts. In "  -v, --verbose"
 * the indent is 2, and "-v" is claimed from there.
 */
const SHORT_FLAG = /^(\s+)-[A-Za-z0-9?](?=[,\s[=]|$)/
/**
 * The character after "=" must be neither a blank nor another "=", so "TERM=xterm" gives the key
 * "TERM" but "x==y" gives none.
 */
const KEY_EQUALS = /(?<![\w\-./])[A-Za-z_][\w.-]*(?==[^\s=])/g

/** Command-line options and assignments. */
export const options: RuleSet = (text, claims) => {
  claims.addMatches(LONG_FLAG, text, 'flag')
  const [, indent] = SHORT_FLAG.exec(text) ?? []
  if (indent) claims.add(indent.length, 2, 'flag')
  if (text.includes('=')) claims.addMatches(KEY_EQUALS, text, 'key')
}
