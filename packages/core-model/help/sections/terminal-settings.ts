/*
 * Builds the help section for the terminal settings, from fonts and pasting to highlighting, local
 * shells and the background picture. Numbers that the app also enforces or uses as defaults are
 * mostly read from shared constants and from the settings' own definitions, then formatted into
 * the sentences while the module loads, so the help follows when a limit changes. The remaining
 * texts are literals, among them the wording of most defaults, and need editing by hand when a
 * setting's behaviour changes. Entries here carry no label, unlike those of the team sections;
 * some list their choices instead, as a map from a value to the words used for it.
 */
import {
  BACKGROUND_IMAGE_MAX_BYTES,
  BACKGROUND_IMAGE_MAX_PIXELS,
  BACKGROUND_IMAGE_MAX_SIDE,
} from '../../appearance/background-limits.ts'
import { PASTE_WARN_BYTES } from '../../terminal/paste-limits.ts'
import { fontSizeDefaults, num, range, setting, settingDefaultNum } from '../limits.ts'
import { section } from '../entry.ts'

/**
 * setting() and settingDefaultNum() take the key without "settings.", so
 * 'settings.terminal.backgroundBlur' looks up 'terminal.backgroundBlur'. Divisions are not
 * rounded: a paste limit of 5120 bytes reads 5 KB, but 5000 would read 4.8828125 KB, so keep byte
 * limits at whole multiples. Image size divides by 1024 * 1024, while pixels divide by 1,000,000,
 * since they are counted in decimal millions. Backslashes in the examples are doubled because
 * these are ordinary strings: a single one in D:\tools\nu.exe would give a tab and a line break,
 * and in \bWARN a backspace. The default for blur is typed out, unlike that for opacity.
 */
export const settingsTerminal = section('Settings: Terminal', 'Settings › Terminal', {
  'settings.fontFamily': {
    summary:
      'The typeface of the terminal. JetBrains Mono, Fira Code, Cascadia Code, Source Code Pro and Hack come with the app; on desktop you can also type the name of any font installed on the computer.',
    default: 'JetBrains Mono.',
  },
  'settings.fontSize': {
    summary: `The size of terminal text in whole pixels, ${range(setting('fontSize'))}. A host or a single session can use its own. Until you set a size, each device uses its own default; a size set here is used on all your devices.`,
    default: `${fontSizeDefaults()}.`,
  },
  'settings.lineHeight': {
    summary: `The space each terminal line takes, as a multiple of the font size, ${range(setting('lineHeight'))}.`,
    default: `${settingDefaultNum('lineHeight')}.`,
  },
  'settings.boldText': {
    summary: 'Whether text that a program marks as bold is drawn bold.',
    default: 'On.',
  },
  'settings.boldIsBright': {
    summary:
      'On, bold text is drawn in the bright variant of its colour. Off, it keeps its colour and is only heavier.',
    default: 'Off.',
  },
  'settings.cursorStyle': {
    summary: "The shape of the terminal's cursor: a filled block, an underline or a thin bar.",
    default: 'Block.',
    choices: { block: 'block', underline: 'underline', bar: 'bar' },
  },
  'settings.cursorBlink': {
    summary: "Whether the terminal's cursor blinks. It stops blinking after 10 seconds without activity.",
    default: 'On.',
  },
  'settings.autocomplete': {
    summary:
      "Suggests as you type at a prompt: the host's commands with their subcommands and options, values that fit (branches after “git checkout”, services after “systemctl restart”, files), your one-line snippets and what you ran on this host before. The likeliest command from your history shows greyed after the cursor, the alternatives in a list; choosing one types it without Enter. Nothing is suggested in a full-screen program, at a password prompt, in PowerShell or in Command Prompt. Telnet, serial, Mosh, Git Bash and WSL get history, snippets and built-in descriptions only. On desktop it also offers the host's saved password at a password prompt. A host can turn suggestions off for itself. While this is off, the commands that you run are not kept either.",
    default: 'On.',
    caution:
      'A server that allows only one channel per connection cannot be asked anything, so suggestions are switched off for that host on this device, with a notice.',
  },
  'settings.autocompleteHostLookup': {
    summary:
      "Autocomplete asks the host for its installed commands, the options in a manual page, and values such as git branches, services, containers, users and file names. The questions are fixed, read-only commands (ls, man, git for-each-ref, systemctl list-units), run in the background over the session's connection and never typed into the terminal. What you type reaches them only as a quoted name or path, and no program is started just to read its help. The list of commands is kept on this device for a day. Off, suggestions come from history, snippets and the built-in descriptions only.",
    default: 'On.',
    caution: 'The lookups run as your login user and are visible on the host like any other command.',
  },
  'settings.autocompleteTab': {
    summary:
      'What Tab does while the suggestion list shows. “Velmarch suggestions first” inserts the highlighted suggestion, or what all suggestions for the word have in common; choosing one takes an arrow key. “Shell completion first” sends Tab to the shell, unless you have moved into the list with the Down arrow. Where there is nothing to insert, and while you type in several panes, Tab goes to the shell.',
    default: 'Velmarch suggestions first.',
    apps: 'desktop',
    choices: { suggestions: 'Velmarch suggestions first', shell: 'shell completion first' },
  },
  'settings.copyOnSelect': {
    summary: 'Copies terminal text to the clipboard the moment you select it.',
    default: 'Off.',
    caution: 'Every selection replaces what is on your clipboard.',
  },
  'settings.pasteWarning': {
    summary: `Asks before pasting text that has several lines or is large (${PASTE_WARN_BYTES / 1024} KB or more), because each pasted line can run as a command the moment it arrives.`,
    default: 'Multi-line pastes.',
    caution:
      'With “Never”, a pasted block of commands runs at once. Commands of several lines from the AI assistant are always asked about.',
    choices: { multiline: 'several lines', never: 'Never' },
  },
  'settings.rightClick': {
    summary:
      'What the right mouse button does in a terminal: open the menu, or paste the clipboard at once. With Ctrl, it always opens the menu.',
    default: 'Show menu.',
    apps: 'desktop',
    choices: { menu: 'menu', paste: 'paste' },
  },
  'settings.bell': {
    summary: 'What happens when a program rings the bell: a brief flash, a sound (a vibration on mobile), or nothing.',
    default: 'Flash.',
    choices: { visual: 'flash', audible: 'sound', none: 'nothing' },
  },
  'settings.scrollback': {
    summary: `How many lines of past output each terminal keeps for scrolling back, ${range(setting('scrollback'), true)}. More lines use more memory for each open terminal.`,
    default: `${settingDefaultNum('scrollback')} lines.`,
  },
  'settings.defaultTermType': {
    summary: 'What the app tells servers it is, as the TERM variable. A host or group can set its own.',
    default: 'xterm-256color.',
    choices: { 'xterm-256color': 'xterm-256color', xterm: 'xterm', vt100: 'vt100', linux: 'linux' },
  },
  'settings.wordSeparators': {
    summary: 'The characters that end a word when you double-click (double-tap on mobile) to select one.',
    default: 'A space and ( ) [ ] { } \' " , ; :',
  },
  'settings.ligatures': {
    summary:
      'Draws pairs such as -> and != as one symbol, in fonts that have them. Only the look changes, not what is sent.',
    default: 'Off.',
    apps: 'desktop',
  },
  'settings.smartHighlight': {
    summary:
      'Colours what the app recognises in plain output, in the colours of your terminal theme. Only text printed in the default colour is painted; full-screen programs and the line you are typing are left alone, and colouring pauses while output floods by. Only the display changes: copying, searching, logs and what is sent are unaffected. You can switch off each set, a host can have its own setting, and a session can be switched from its menu.',
    default: 'On.',
  },
  'settings.smartSet.listing': {
    summary:
      'Colours a long file listing: permissions, owner and group, size and date, and each name by what it is (a folder, a link, a program), unless the listing coloured it itself.',
    default: 'On.',
    example: 'ls -l | head',
  },
  'settings.smartSet.diff': {
    summary:
      'Colours the added lines, removed lines and @@ headers of a unified diff printed without colour. A line that starts with + or - is coloured only inside a diff.',
    default: 'On.',
    example: 'git diff --no-color',
  },
  'settings.smartSet.http': {
    summary: 'Colours the request method in access-log lines, and the status code by its class (2xx, 3xx, 4xx, 5xx).',
    default: 'On.',
    example: '"GET /index.html HTTP/1.1" 200',
  },
  'settings.smartSet.links': {
    summary:
      'Colours and underlines addresses that start with a scheme and :// (web, ssh and others), and email addresses. Links stay clickable.',
    default: 'On.',
    example: 'https://example.com/status',
  },
  'settings.smartSet.addresses': {
    summary:
      'Colours IPv4, IPv6 and hardware (MAC) addresses. Four numbers that are part of a version are not taken for an address.',
    default: 'On.',
    example: '192.168.1.10, 2001:db8::1, 52:54:00:ab:cd:ef',
  },
  'settings.smartSet.ids': {
    summary:
      'Draws UUIDs, commit and digest hashes and 0x numbers less strongly, so that the text around them reads more easily.',
    default: 'On.',
    example: '3f9a2c1, 0x7ffe1a20',
  },
  'settings.smartSet.dates': {
    summary:
      'Draws dates and timestamps (ISO, syslog, file listings, web logs) less strongly. A time counts only with its seconds: 19:36:01, not 19:36.',
    default: 'On.',
    example: '2026-03-14 19:36:01, Mar 14 19:36',
  },
  'settings.smartSet.levels': {
    summary:
      'Colours ERROR, WARN, INFO, OK, DEBUG and the like, and words that say how something ended: failed, denied, refused, deprecated, passed, active (running). A lower-case level counts only where it is marked as one (error:, [warn], level=info), not in a sentence.',
    default: 'On.',
    example: 'ERROR, [warn], Connection refused',
  },
  'settings.smartSet.data': {
    summary:
      'Colours the key at the start of a “key: value” line, the quoted keys of JSON, and true, false and null on such a line.',
    default: 'On.',
    example: '"enabled": true',
  },
  'settings.smartSet.paths': {
    summary:
      'Colours absolute paths and paths under ~/; one that ends in / is coloured as a folder. A single component counts only for a system folder (/etc, /var), so “and/or” and “n/a” are left alone.',
    default: 'On.',
    example: '/var/log/, ~/.ssh/config',
  },
  'settings.smartSet.numbers': {
    summary:
      'Colours numbers with a unit (12K, 3.4G, 85%, 340ms) and numbers that stand in a column. A number in a sentence, a version or a name is left alone.',
    default: 'On.',
    example: '3.4G, 85%',
  },
  'settings.smartSet.strings': {
    summary:
      'Colours text between double quotes, single quotes or backticks. An apostrophe inside a word does not start a quote.',
    default: 'On.',
    example: 'echo "hello world"',
  },
  'settings.smartSet.options': {
    summary: 'Colours long options, a short option at the start of an indented help line, and the name in name=value.',
    default: 'On.',
    example: '--verbose, mode=fast',
  },
  'settings.keywordHighlight': {
    summary:
      'Colours what your own rules match, each in the colour you give it. They win over smart highlighting and also colour text that a program coloured itself. Only the display changes, and not in full-screen programs. The rules sync to your other devices and are edited on desktop.',
    default: 'Off.',
  },
  'settings.keywordPattern': {
    summary:
      'What the rule colours, as a regular expression; capitals do not matter. Where two rules match the same text, the one higher in the list wins. Up to 64 rules. A pattern that is not valid is skipped, and one that could run for ever, such as (a+)+, is refused.',
    example: 'error|failed, or \\bWARN(ING)?\\b',
    apps: 'desktop',
  },
  'settings.localShellPath': {
    summary:
      'The program a local terminal runs. The system default is your login shell on Linux and macOS, and PowerShell on Windows (7 when installed). The list holds the shells found on this computer, on Windows also Command Prompt, Git Bash and each WSL distribution; “Custom…” takes any other by its full path. “New local terminal in”, in the + menu of the tab strip, starts another shell for one tab. PowerShell and Command Prompt have no autocomplete, and on Windows a restored workspace does not change folder.',
    default: 'System default.',
    example: '/bin/zsh, or C:\\Program Files\\PowerShell\\7\\pwsh.exe',
    apps: 'desktop',
  },
  'settings.localShellCustom': {
    summary:
      'The full path of a shell that the list does not show; “Browse…” picks the file. Clear the field to return to the system default.',
    example: '/usr/bin/fish, or D:\\tools\\nu.exe',
    apps: 'desktop',
  },
  'settings.optionAsMeta': {
    summary:
      'The Option (Alt) key works as the Meta key, so that Option+B jumps back a word. On mobile it applies to a hardware keyboard.',
    default: 'Off.',
  },
  'settings.terminalBackground': {
    summary: `A picture behind the text of every terminal. “Choose image…” takes a PNG, JPEG or WebP file of at most ${BACKGROUND_IMAGE_MAX_BYTES / (1024 * 1024)} MB, ${num(BACKGROUND_IMAGE_MAX_SIDE)} pixels a side and ${BACKGROUND_IMAGE_MAX_PIXELS / 1_000_000} million pixels in all; an animated one moves. The app keeps its own copy, so you can move or delete the file. The picture is dimmed just enough to keep the theme's readable colours at 4.5:1. It stays on this computer, and goes into a backup only while “Include in backups” is on.`,
    default: 'No image.',
    caution:
      'A file is judged by its content, not its name. An SVG, a GIF or any other kind is refused, and so is a picture too big to draw.',
    apps: 'desktop',
  },
  'settings.terminal.backgroundOpacity': {
    summary: `How strongly the background image shows, ${range(setting('terminal.backgroundOpacity'))} percent in steps of 5. Where text would be hard to read, the picture is dimmed further. Kept on this computer.`,
    default: `${settingDefaultNum('terminal.backgroundOpacity')} %.`,
    apps: 'desktop',
  },
  'settings.terminal.backgroundBlur': {
    summary: `Blurs the background image, ${range(setting('terminal.backgroundBlur'))} pixels, so that its details do not compete with the text. Kept on this computer.`,
    default: 'No blur (0).',
    apps: 'desktop',
  },
  'settings.terminal.backgroundInBackups': {
    summary:
      "Puts the image, its opacity and its blur into the encrypted backups you export (Settings › Backups). A backup of some vaults only, such as a team's, never carries them.",
    default: 'Off: the picture stays on this computer.',
    apps: 'desktop',
  },
})
