type State = 'text' | 'esc' | 'csi' | 'osc' | 'string' | 'stringEsc'

const TAB = 0x09
const LF = 0x0a
const ESC = 0x1b

/**
 * Removes control characters and escape sequences from terminal output as it arrives, even if a sequence is split
 * between chunks.
 */
export class TerminalTextStream {
  #state: State = 'text'

  feed(chunk: string): string {
    let state = this.#state
    let text = ''
    for (let at = 0; at < chunk.length; at++) {
      // Some programs omit the end of a string sequence. It must not hide everything that follows.
      if (state === 'osc' && chunk.charCodeAt(at) === LF) state = 'text'
      if (state === 'text') {
        const start = at
        while (at < chunk.length && isPlain(chunk.charCodeAt(at))) at++
        text += chunk.slice(start, at)
        if (at === chunk.length) break
      }
      state = nextState(state, chunk.charCodeAt(at))
    }
    this.#state = state
    return text
  }
}

function isPlain(unit: number): boolean {
  return unit < 0x20 ? unit === LF || unit === TAB : unit < 0x7f || unit >= 0xa0
}

function nextState(state: State, unit: number): State {
  switch (state) {
    case 'text':
      if (unit === ESC) return 'esc'
      if (unit === 0x9b) return 'csi'
      if (unit === 0x9d) return 'osc'
      return unit === 0x90 ? 'string' : 'text'
    case 'esc':
      if (unit === 0x5b) return 'csi'
      if (unit === 0x5d) return 'osc'
      if (unit === 0x50 || unit === 0x58 || unit === 0x5e || unit === 0x5f) return 'string'
      return unit >= 0x20 && unit <= 0x2f ? 'esc' : 'text'
    case 'csi':
      return unit >= 0x40 && unit <= 0x7e ? 'text' : 'csi'
    case 'osc':
      if (unit === ESC) return 'esc'
      return endsString(unit) ? 'text' : 'osc'
    case 'string':
    case 'stringEsc':
      if (unit === ESC) return 'stringEsc'
      return endsString(unit) || (state === 'stringEsc' && unit === 0x5c) ? 'text' : 'string'
  }
}

/** BEL, CAN, SUB or the 8-bit string terminator. */
function endsString(unit: number): boolean {
  return unit === 0x07 || unit === 0x18 || unit === 0x1a || unit === 0x9c
}
