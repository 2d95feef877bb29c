/**
 * Parses the output of a script that prints "@name" before each of its answers. Returns the names in order, each with
 * the lines that follow it. Ignores everything before the first one, which comes from login scripts.
 */
export function splitSections(output: string, marker: RegExp): [name: string, lines: string[]][] {
  const sections: [string, string[]][] = []
  for (const line of output.replaceAll('\r', '').split('\n')) {
    const trimmed = line.trim()
    if (marker.test(trimmed)) sections.push([trimmed.slice(1), []])
    else sections.at(-1)?.[1].push(line)
  }
  return sections
}

export function wordsOf(text = ''): string[] {
  return text.match(/\S+/g) ?? []
}

export function clamp(value: number, least: number, most: number): number {
  return Math.min(Math.max(value, least), most)
}
