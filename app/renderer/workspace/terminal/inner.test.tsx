/*
 * Opens a real widget with its search add-on and checks that the private members declared in
 * inner.ts are present with the expected kinds. It first brings the widget into a state in which
 * the optional members exist, then collects live objects, and compares them with a nested
 * description typed by Inner. The order matters: the link can be read only after the widget has
 * been opened and has parsed the output.
 */
import { SearchAddon } from '@xterm/addon-search'
import { Terminal } from '@xterm/xterm'
import { expect, onTestFinished, test } from 'vitest'
import { changedMembers, type Questions } from '../../../../test/libraries/inner-members.ts'
import { type Inner, innerParts } from './inner.ts'

test('the widget still has all internal members that we use', async () => {
  // The accessibility manager, one of the objects asked about below, exists only in screen reader
  // mode.
  const terminal = new Terminal({ allowProposedApi: true, screenReaderMode: true })
  const search = new SearchAddon()
  terminal.loadAddon(search)
  terminal.open(document.createElement('div'))
  onTestFinished(() => terminal.dispose())
  const { firstLine, links, viewport } = innerParts(terminal)
  // Some exist only once somebody has scrolled, or a program has chosen a charset.
  viewport.scrollToLine(0, true)
  // The output chooses a charset and opens a link around the text. Writing is asynchronous, so
  // without waiting for the callback the link would not be registered yet.
  await new Promise<void>((parsed) => terminal.write('\x1b(0\x1b]8;id=1;https://example.com\x07text', parsed))

  const words = { fg: 'number', bg: 'number' } as const
  // One live object for each key of Inner. The 1 is the number that the widget gives to its first
  // link, not the id=1 in the output, which is a string chosen by the program.
  const objects = {
    terminal,
    search,
    line: firstLine,
    cell: terminal.buffer.normal.getNullCell(),
    link: links.getLinkData(1),
  }
  // The nesting follows the path to each member, and a leaf names its expected type. The leaves
  // with 'any' are the members that Inner declares optional.
  const questions: Questions<Inner> = {
    terminal: {
      _core: {
        _renderService: {
          _isPaused: 'boolean',
          _renderer: {
            value: {
              dimensions: { css: { cell: { width: 'number', height: 'number' } } },
              renderRows: 'function',
              handleBlur: 'function',
              handleSelectionChanged: 'function',
              _selectionRenderModel: { clear: 'function' },
              _injectCss: 'function',
              _rowContainer: 'object',
              _rowFactory: { createRow: 'function', _applyMinimumContrast: 'function' },
            },
          },
        },
        _themeService: { colors: { foreground: { rgba: 'number' } }, _onChangeColors: { fire: 'function' } },
        _oscLinkService: { registerLink: 'function', addLineToLink: 'function', getLinkData: 'function' },
        _accessibilityManager: {
          value: {
            _liveRegion: 'object',
            _handleChar: 'function',
            _handleKey: 'function',
            _refreshRows: 'function',
            _renderRows: 'function',
            _rowElements: 'object',
          },
        },
        _syncTextArea: 'function',
        _inputEvent: 'function',
        _compositionHelper: {
          keydown: 'function',
          compositionend: 'function',
          _isComposing: 'boolean',
          _compositionView: 'object',
        },
        _viewport: {
          _sync: 'function',
          queueSync: 'function',
          scrollLines: 'function',
          scrollToLine: 'function',
          _onRequestScrollLines: { fire: 'function' },
          _latestYDisp: 'any',
        },
        _selectionService: { refresh: 'function' },
        _inputHandler: {
          registerCsiHandler: 'function',
          parse: 'function',
          print: 'function',
          _utf8Decoder: { decode: 'function' },
          _curAttrData: words,
          _charsetService: { charset: 'any' },
          _coreService: { modes: { insertMode: 'boolean' } },
          _optionsService: { rawOptions: { screenReaderMode: 'boolean' } },
        },
        buffer: {
          lines: { length: 'number', get: 'function' },
          scrollTop: 'number',
          scrollBottom: 'number',
          ybase: 'number',
          x: 'number',
          y: 'number',
          getNullCell: 'function',
        },
      },
    },
    search: { _engine: { _findInLine: 'function' } },
    line: {
      length: 'number',
      _data: 'object',
      getWidth: 'function',
      isWrapped: 'boolean',
      clone: 'function',
      getString: 'function',
      addCodepointToCell: 'function',
      loadCell: 'function',
      setCell: 'function',
      resize: 'function',
    },
    cell: words,
    link: { uri: 'string', id: 'any' },
  }
  // Comparing with an empty list makes a failure print what was found, not just that something
  // differs.
  expect(changedMembers(objects, questions)).toEqual([])
})
