// Finds errors in a translated catalogue, as far as that is possible without understanding it.
import type { Language } from '#core-model/i18n/languages'
import { PLURAL } from '#core-model/i18n/messages'

export type Translated = Exclude<Language, 'en'>
/** Texts by their full keys, such as "group.key". */
export type Texts = ReadonlyMap<string, string>

interface Rules {
  never: readonly (readonly [what: string, pattern: RegExp])[]
  /** Short words that are the same in English. A text with no other words may be identical in both languages. */
  shared: string
}

/** Names, units and literal input. */
const SHARED =
  'acme alex anthropic asciicast bastion bitwarden com debian deploy docker e.g false git grep head http https ' +
  'localhost ls min ms nginx ok or pin postgres prod pty scp sftp ssh staging tail tailnet tailscale telnet tmux true ubuntu velmarch'

const RULES: Readonly<Record<Translated, Rules>> = {
  de: {
    never: [
      ['the formal address', /[\p{L}\d,–] (?:Sie|Ihnen|Ihre?[mnrs]?)(?!\p{L})/u],
      ['quotation marks other than „…“', /["”«»]|“(?=\p{L})/u],
      ['an apostrophe', /['’‘]/],
      ['a dash other than –', /—/],
      ['a key name that no German keyboard has', /\b(?:Ctrl|Shift|Del(?:ete)?)\b/],
    ],
    shared: `
      admin administrator app audit authenticator backup backups block browser build cloud code cursor cyan d
      desktop details diff diffs disk export filter format h handle hardware hash hashes host hosts import in
      information label laptop link links live login logs magenta matrix minute mono mosh name navigation normal offline
      online option orange passkey passkeys passphrase pink port position principals problem provisioner proxy
      region root s script server shell snippet snippets solar status step system tab tablet tabs tags team teams
      terminal terminals test text token tokens tunnel updates version video zoom
    `,
  },
  es: {
    never: [
      ['the formal address', /\busted(?:es)?\b/i],
      ['quotation marks other than “”, or an apostrophe', /["«»'’‘]/],
      ['“terminal” as a masculine word', /\b(?:el|del|al|un|este|los|estos) terminal/i],
      ['an exclamation mark', /[¡!]/],
      ['a key name that no Spanish keyboard has', /\b(?:Shift|Del(?:ete)?|Enter)\b/],
      ['an ampersand', /&/],
    ],
    shared: `
      app audio base build color cursor d error general h hardware host hosts local macro magenta manual mono mosh no
      normal octal panel personal proxy roles s script shell solar step terminal token tokens tunnel variable variables zoom
    `,
  },
  fr: {
    never: [
      ['the familiar address', /(?<!\p{L})(?:tu|toi|ton|tes)(?!\p{L})/iu],
      ['quotation marks other than « »', /["“”„]/],
      ['an apostrophe other than the straight one', /[’‘]/],
      ['an exclamation mark', /!/],
      ['a narrow no-break space', /\u202f/],
      ['no no-break space before : ; ? % or »', /(?<!\u00a0)(?:[:;?%](?=\s|$)|»)/],
      ['no no-break space after «', /«(?!\u00a0)/],
      ['a key name that no French keyboard has', /\b(?:Shift|Del(?:ete)?|Enter)\b/],
    ],
    shared: `
      action actions active application applications architecture arctic audit client cloud code cyan description
      destination extension extensions forest format graphite h identification image information installation licence
      local macro magenta message minute minutes mode mono mosh navigation normal note notes notification notifications
      octal option options orange page permission permissions port position production protection provisioner proxy
      question rotation s script service services session sessions shell solar source step strict suggestion
      suggestions terminal transfert tunnel type variable variables version via
    `,
  },
  'pt-BR': {
    never: [
      ['the familiar address', /(?<!\p{L})(?:tu|teu|tua|teus|tuas)(?!\p{L})/iu],
      ['straight quotation marks or an apostrophe', /["'’‘]/],
      ['an ampersand', /&/],
    ],
    shared: `
      app attach backup backups base branch build bytes cd connection cursor d desktop diff download echo example h hash
      hashes hello host hosts laptop link links local log login logs macro magenta mar mono mosh normal octal offline
      online proxy refused s script serial shell snippet snippets solar status step tablet tag tags terminal token
      tokens via world zoom
    `,
  },
  ja: {
    never: [
      ['quotation marks other than 「」', /["“”『』]/],
      ['a full-width letter, digit or blank', /[０-９Ａ-Ｚａ-ｚ\u3000]/],
      ['an exclamation mark', /[!！]/],
      ['a blank between kana and Latin letters', /\p{sc=Hira} \w|\w \p{sc=Hira}/u],
      ['a half-width ? or comma after Japanese', /[\p{sc=Hira}\p{sc=Kana}\p{sc=Han}][?,]/u],
    ],
    shared: 'attach build cd connection diff echo example hello mosh refused world',
  },
}

/** Texts that consist mostly of code, and may contain any character. */
const CODE = /^macro:|\.example$|^fieldHelp:(?:snippet\.(?:script|macroSteps)|settings\.(?:wordSeparators|smartSet))/
/** Literal input and output, which is the same in every language. */
const LITERAL =
  /^fieldHelp:(?:account\.name|host\.startupCommand|settings\.smartSet\.\w+|snippet\.macroSteps)\.example$/
/** These texts name the menus of another program. */
const FOREIGN_PATHS = /^fieldHelp:tailscale\./

const PLACEHOLDER = /\{\{[^{}]+\}\}/g
const NOT_PROSE = /\{\{[^{}]+\}\}|`[^`]*`/g
const JAPANESE = /[\p{sc=Hira}\p{sc=Kana}\p{sc=Han}]/u
const LAST_MARKS = new Map(Object.entries({ '.': '.', '。': '.', '?': '?', '？': '?', ':': ':', '…': '…' }))

/** The labels of the interface in English, and their translations. */
export interface Labels {
  isLabel(english: string): boolean
  /** Several if English uses the same words in several places; empty if it is not translated. */
  translated(english: string): readonly string[]
}

/** The errors of one catalogue, each with its key. */
export function translationFaults(
  language: Translated,
  namespace: string,
  english: Texts,
  translated: Texts,
  labels: Labels,
): string[] {
  const wanted = wantedTexts(language, english, translated)
  const unknown = [...translated.keys()].filter((key) => !wanted.has(key)).map((key) => `${key}: not in English`)
  const faults = [...wanted].flatMap(([key, sources]) => {
    const text = translated.get(key)
    if (!text?.trim()) return [`${key}: missing`]
    if (key.endsWith('_many') && text !== translated.get(key.replace(/many$/, 'other')))
      return [`${key}: unlike _other`]
    return textFaults(language, `${namespace}:${key}`, sources, text, labels).map((fault) => `${key}: ${fault}`)
  })
  return [...unknown, ...faults]
}

/**
 * The keys and texts of the English catalogue, with the plural forms of the other language. A plural form has both
 * English forms as sources: both get the same parameters, so the placeholders of either are allowed.
 */
function wantedTexts(language: Translated, english: Texts, translated: Texts): Map<string, readonly string[]> {
  return new Map(
    [...english].flatMap(([key, text]): [string, string[]][] => {
      const base = key.replace(/_(?:one|other)$/, '')
      const [one, other] = [english.get(`${base}_one`), english.get(`${base}_other`)]
      if (base === key || one === undefined || other === undefined) return [[key, [text]]]
      // A language without a singular form may still have one where English names a single thing without a number.
      const isNamed = holesOf(one) !== holesOf(other) && translated.has(`${base}_one`)
      const forms = new Set([...(isNamed ? (['one'] as const) : []), ...PLURAL[language].forms])
      return [...forms].map((form) => [`${base}_${form}`, form === 'one' ? [one, other] : [other, one]])
    }),
  )
}

function textFaults(
  language: Translated,
  id: string,
  sources: readonly string[],
  text: string,
  labels: Labels,
): string[] {
  const english = sources[0]!
  const holes = holesOf(text)
  if (!sources.some((source) => holesOf(source) === holes))
    return [`placeholders: English has ${holesOf(english) || 'none'}`]
  const untranslated = smallWordsOf(text).filter((word) => !isShared(language, word))
  if (text === english)
    return untranslated.length > 0 && !LITERAL.test(id) ? [`not translated: ${untranslated.join(' ')}`] : []

  const faults: string[] = []
  const prose = codeOf(english).reduce((rest, code) => rest.replaceAll(code, 'x'), text.replace(NOT_PROSE, 'x'))
  if (!CODE.test(id)) {
    for (const [what, pattern] of RULES[language].never) {
      const found = pattern.exec(prose)
      if (found) faults.push(`${what}: …${prose.slice(Math.max(0, found.index - 10), found.index + 15)}…`)
    }
    if (language === 'es' && prose.split('¿').length !== prose.split('?').length) faults.push('not as many ¿ as ?')
    if (/\b(?:the|your|with|and|this)\b/i.test(prose)) faults.push('an English word')
  }
  if (language === 'ja' && untranslated.length > 0 && !JAPANESE.test(text)) faults.push('no Japanese')
  if (text !== text.trim() || / {2}|\t/.test(text)) faults.push('a needless blank')
  if (lastMark(text) !== lastMark(english)) faults.push(`ends unlike “${english.slice(-15)}”`)
  for (const sign of ['…', '`', '\n', 'Velmarch'])
    if (text.split(sign).length !== english.split(sign).length) faults.push(`not as many ${JSON.stringify(sign)}`)

  const numbers = numbersIn(text.replace(PLACEHOLDER, ' '))
  const lost = numbersIn(
    english.replace(PLACEHOLDER, ' ').replaceAll(/\p{L}[\w.]*\d[\w.]*|\d[\d.]*\p{L}[\w.]*/gu, ' '),
  ).filter((number) => !numbers.includes(number) && !(number === '1' && id.endsWith('_one')))
  if (lost.length > 0) faults.push(`lacks ${lost.join(' and ')}`)

  for (const label of CODE.test(id) || FOREIGN_PATHS.test(id) ? [] : namedLabels(english, labels)) {
    const words = [...new Set(labels.translated(label))]
    // A lower-case word in quotes may be the output of a program.
    const accepted = /^[a-z:]+$/.test(label) ? [...words, label] : words
    if (words.length > 0 && !accepted.some((word) => text.toLowerCase().includes(word.toLowerCase())))
      faults.push(`“${label}” is called “${words.join('” or “')}”`)
  }
  return faults
}

/** The interface labels that an English text quotes, or uses in a menu path. */
function namedLabels(english: string, { isLabel }: Pick<Labels, 'isLabel'>): string[] {
  const quoted = Array.from(english.matchAll(/[“"]([^”"{}]+)[”"]/g), ([, label]) => label!.replace(/[…,.]$/, ''))
  const parts = english.split(' › ')
  const steps = parts.flatMap((part, at) => {
    const words = part.split(/(?<=[^\p{L}\d])|(?=[^\p{L}\d])/u)
    const heads = words.map((_, count) => words.slice(0, words.length - count).join(''))
    const tails = words.map((_, count) => words.slice(count).join(''))
    return [at > 0 && heads.find(isLabel), at < parts.length - 1 && tails.find(isLabel)].filter(
      (step) => step !== undefined && step !== false,
    )
  })
  return [...new Set([...quoted.filter(isLabel), ...steps])]
}

const holesOf = (text: string): string => [...new Set(text.match(PLACEHOLDER))].toSorted().join(' ')

function isShared(language: Translated, word: string): boolean {
  return `${SHARED} ${RULES[language].shared}`.split(/\s+/).includes(word)
}

function smallWordsOf(text: string): string[] {
  const words = wordsOf(text.replace(NOT_PROSE, ' ')).filter((word) => /^\p{L}?\p{Ll}+$/u.test(word))
  return words.map((word) => word.toLowerCase())
}

/** Code within a text, such as `user@host:port`, `*` or the prompt `password:`. */
function codeOf(english: string): string[] {
  return wordsOf(english).filter((word) => !/^(?:[\p{L}\d'’-]+\??|[—–·›×→&]*|…\?)$/u.test(word))
}

function wordsOf(text: string): string[] {
  return text.split(/\s+/).map((word) => word.replace(/^["“(]+|["”),.;…]+$/g, ''))
}

function lastMark(text: string): string {
  // "Min." ends with its own full stop, and an ellipsis after a space replaces a name.
  return (/ (?:Min\.|…)$/.test(text) ? undefined : LAST_MARKS.get(text.at(-1)!)) ?? ''
}

/** Removes thousands separators, and uses a decimal point. */
function numbersIn(text: string): string[] {
  const plain = text.replaceAll(/(?<=\d)[.,\u00a0 ](?=\d{3}(?!\d))/g, '').replaceAll(/(?<=\d),(?=\d)/g, '.')
  return plain.match(/\d+(?:\.\d+)?/g) ?? []
}
