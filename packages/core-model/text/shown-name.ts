/**
 * Characters that nobody sees, or that change the order of what is read. Joiners and variants are left where letters and
 * emoji need them. Lone surrogates represent bytes of a path that are not valid UTF-8.
 */
const HIDDEN = new RegExp(
  [
    String.raw`[\p{Cc}\p{Zl}\p{Zp}\u2800\ufff9-\ufffb\udc80-\udcff]`,
    // A "#" begins a comment only after a real blank, so after another one a shell runs the rest of the line.
    String.raw`[^\P{Zs} ](?=#)`,
    [
      String.raw`(?!(?<=[^\p{ASCII}\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\p{DI}]\ufe0f?)[\u200c\u200d])`,
      String.raw`(?!(?<=[^\p{ASCII}\p{DI}])[\ufe00-\ufe0f\u180b-\u180d\u{e0100}-\u{e01ef}])(?!\ufe0f\u20e3)`,
      // The flags of England, Scotland and Wales.
      String.raw`(?!(?<=\u{1f3f4}[\u{e0020}-\u{e007f}]{0,6})[\u{e0020}-\u{e007f}])\p{DI}`,
    ].join(''),
  ].join('|'),
  'gu',
)

/** Letters of other scripts that look like Latin ones in most fonts. */
const LOOK_ALIKES = 'асԁеһіјӏорԛѕԝхуѵАВЕЅІЈКМНОРСТХУѴονρυΑΒΕΖΗΙΚΜΝΟΡΤΥΧօսոցհՕՍɑɡ'
const LOOK_ALIKE = new RegExp(`[${LOOK_ALIKES}]`, 'gu')
/** A word that looks Latin, though only some of its letters are. "СЕРВЕР" and "отчетv2" are ordinary words. */
const MIXED_WORD = new RegExp(
  String.raw`(?<!LETTER)(?=LETTER*[a-zA-Z])(?=LETTER*[${LOOK_ALIKES}])[${LOOK_ALIKES}\p{Script=Latin}\p{M}\p{N}]+(?!LETTER)`.replaceAll(
    'LETTER',
    String.raw`[\p{L}\p{M}\p{N}]`,
  ),
  'gu',
)

/** Up to a bracket, a quotation mark or the punctuation of a sentence. */
const ADDRESS = /(?<=\/\/|@)(?:[\w.-]|[^\p{ASCII}\p{Z}\p{C}\p{Ps}\p{Pe}\p{Pi}\p{Pf}\u2026\u3001\u3002\uff00-\uff65])+/gu
const LETTERS_OF_ADDRESS = /^[\p{L}\p{M}\p{N}.:_[\]%-]*$/u
const FOREIGN_LETTER = /[\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Armenian}]/u
/** "ı" and letters with a dot below: easily overlooked, but ordinary beside other letters of their language. */
const NEARLY_ASCII = /[ıạḅḍẹḥịḳḷṃṇọṛṣṭụṿẉỵẓ]/gu
/**
 * Browsers show no phonetic letters, among them small capitals, unless a language is written with them, and none of
 * scripts that few people use.
 */
const UNUSUAL_LETTER =
  /(?![ɓɔɖɗəɛɣɨɩɲʉʊʋʒ])[\u0250-\u02af\u1d00-\u1dbf\ua720-\ua7ff\uab30-\uab6f]|[\p{Script=Cherokee}\p{Script=Lisu}\p{Script=Coptic}]/u

const PLAIN = /^[ -~]*$/
const ESCAPED_BYTES = 0xdc00

/**
 * A text from outside, with everything written out that would make it look like another one: "\x0a" for a line break,
 * "\u0430" for a Cyrillic letter in a Latin word.
 */
export function shownName(name: string): string {
  return PLAIN.test(name) ? name : writeOut(name.replace(ADDRESS, readableAddress))
}

/** The same for text of several lines. */
export function shownText(text: string): string {
  return PLAIN.test(text)
    ? text
    : text
        .split(/(\r?\n|\t)/)
        .map((part, at) => (at % 2 === 0 ? shownName(part) : part))
        .join('')
}

/** An address, as the domain name system writes it if its letters mislead. */
export function readableAddress(address: string): string {
  if (PLAIN.test(address)) return address
  const name = address.toLowerCase().normalize()
  // All letters look Latin, and none shows that the name is in another language.
  const isAlike =
    PLAIN.test(name.replace(NEARLY_ASCII, '')) ||
    (FOREIGN_LETTER.test(name) && !FOREIGN_LETTER.test(name.replace(LOOK_ALIKE, '')))
  const isUsual = LETTERS_OF_ADDRESS.test(address) && !UNUSUAL_LETTER.test(address)
  const isClear = !isAlike && isUsual && writeOut(address) === address
  return isClear ? address : writeOut(URL.parse(`https://${address}`)?.hostname ?? address)
}

const writeOut = (text: string): string =>
  text.replace(MIXED_WORD, (word) => word.replace(LOOK_ALIKE, written)).replace(HIDDEN, written)

function written(character: string): string {
  const code = character.codePointAt(0)!
  const byte = code >= ESCAPED_BYTES && code < ESCAPED_BYTES + 0x100 ? code - ESCAPED_BYTES : code
  if (byte > 0xffff) return `\\u{${byte.toString(16)}}`
  return byte > 0xff ? `\\u${byte.toString(16).padStart(4, '0')}` : `\\x${byte.toString(16).padStart(2, '0')}`
}
