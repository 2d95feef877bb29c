export interface TextTree {
  [segment: string]: string | TextTree
}

/** Converts texts with dotted keys to the nested form that i18next expects. */
export function nestTexts(texts: Readonly<Record<string, string>>): TextTree {
  const tree: TextTree = {}
  for (const [key, text] of Object.entries(texts)) {
    const segments = key.split('.')
    const leaf = segments.pop()!
    let level = tree
    for (const segment of segments) {
      const inner = (level[segment] ??= {})
      if (typeof inner === 'string') throw new TypeError(`${key} lies under a text`)
      level = inner
    }
    level[leaf] = text
  }
  return tree
}
