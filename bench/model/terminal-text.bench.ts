// Extracts plain text from terminal output, for running macros and exported logs.
import { stripVTControlCharacters } from 'node:util'
import { terminalText } from '#core-model/terminal/terminal-text'
import { TerminalTextStream } from '#core-model/terminal/terminal-text-stream'

/**
 * Compares three ways to turn the same output into plain text: in chunks through a stream, in
 * chunks through Node's filter, and as one whole string. Each sample line is repeated to about 10
 * MB, and the speeds are printed side by side.
 */
const CHUNK = 65_536
const MEGABYTES = 10

const samples = {
  'build log': '\x1b[32m  Compiling\x1b[0m velmarch-core v1.2.3 (/home/me/velmarch/core/src/connect/session.c)\r\n',
  'coloured listing': '\x1b[01;34mbin\x1b[0m  \x1b[01;32mrun.sh\x1b[0m  notes.txt\t\x1b[01;31mold.tar.gz\x1b[0m\r\n',
  'Chinese text': '今天的服务器日志没有任何错误，备份已经完成。\r\n',
}

/**
 * `run` must process the whole sample, as the size is assumed and not measured: 50 ms give 10 ×
 * 1000 / 50 = 200 MB/s.
 */
function rate(run: () => unknown): string {
  const start = performance.now()
  run()
  return `${((MEGABYTES * 1000) / (performance.now() - start)).toFixed(0)} MB/s`
}

for (const [name, line] of Object.entries(samples)) {
  // `length` counts UTF-16 units and not bytes, so a "megabyte" of the Chinese sample is a million
  // characters.
  const raw = line.repeat(Math.ceil((MEGABYTES * 2 ** 20) / line.length))
  // Cut without regard to content, so an escape sequence can be split between two chunks.
  const chunks = Array.from({ length: Math.ceil(raw.length / CHUNK) }, (_, n) => raw.slice(n * CHUNK, (n + 1) * CHUNK))
  const stream = new TerminalTextStream()
  console.log(name)
  console.log(`  as it arrives: ${rate(() => chunks.map((chunk) => stream.feed(chunk)))}`)
  console.log(`  Node's own filter of escape sequences: ${rate(() => chunks.map(stripVTControlCharacters))}`)
  console.log(`  as lines: ${rate(() => terminalText(raw))}`)
}
