/**
 * The output of a script that prints "@name" before each of its answers: the names in their order, with the lines
 * that follow each. What stands before the first is the noise of a login script.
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
