export interface Trial {
  /** Global ones: every match is searched for. */
  patterns: RegExp[]
  texts: string[]
}

// Tells the number of each pattern as it begins, and one more at the end.
addEventListener('message', ({ data: { patterns, texts } }: MessageEvent<Trial>) => {
  for (const [at, pattern] of patterns.entries()) {
    postMessage(at)
    for (const text of texts) text.match(pattern)
  }
  postMessage(patterns.length)
})
