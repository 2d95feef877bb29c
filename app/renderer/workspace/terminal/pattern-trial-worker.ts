export interface Trial {
  /** Global patterns, of which every match is searched. */
  patterns: RegExp[]
  texts: string[]
}

// Posts the index of each pattern when it starts, and the number of patterns at the end.
addEventListener('message', ({ data: { patterns, texts } }: MessageEvent<Trial>) => {
  for (const [at, pattern] of patterns.entries()) {
    postMessage(at)
    for (const text of texts) text.match(pattern)
  }
  postMessage(patterns.length)
})
