/*
 * Supplies help entries for a host's terminal in two maps: how it looks and which characters it
 * exchanges with the server, and what a session does while it runs, such as suggestions,
 * notifications, logs, recordings and tmux. Both are plain objects without a title or location,
 * left for an importer to place. Sizes and their defaults are filled in by the limit helpers, and
 * the silence time and the tmux name length by constants of the modules that own them, all at
 * module load. Other figures, such as the strip's 5 seconds, are plain text and need editing by
 * hand.
 */
import { TMUX_SESSION_NAME_MAX } from '../../hosts/tmux.ts'
import { SILENCE_NOTIFY_SEC } from '../../notifications/notifications.ts'
import { config, range, settingDefaultNum } from '../limits.ts'
import type { FieldHelpEntry } from '../entry.ts'

/**
 * Most defaults here name the place in Settings that a host falls back to, so moving or renaming a
 * settings page means editing these strings. Only the font size and line height defaults are read
 * with settingDefaultNum(); xterm-256color, UTF-8, DEL and the default font are typed by hand. For
 * those two sizes config() and settingDefaultNum() take the same name, but they answer different
 * questions: the first gives the range a host may use, the second the value that applies when it
 * sets none. The theme entry has no apps value, while the others are marked desktop.
 */
export const hostTerminal = {
  'host.theme': {
    label: 'Terminal theme',
    summary: "The colours of this host's terminals. A theme picked inside a session still wins for that session.",
    default: "The app's terminal theme (Settings › Appearance).",
  },
  'host.fontFamily': {
    label: 'Font',
    summary:
      "The typeface of this host's terminals: one installed on this computer, or one of the five that come with the app (JetBrains Mono, Fira Code, Cascadia Code, Source Code Pro and Hack).",
    default: 'The font from Settings › Terminal (JetBrains Mono).',
    apps: 'desktop',
  },
  'host.fontSize': {
    label: 'Font size',
    summary: `The size of terminal text for this host, in pixels, ${range(config('fontSize'))}.`,
    default: `The size from Settings › Terminal (${settingDefaultNum('fontSize')}).`,
    apps: 'desktop',
  },
  'host.lineHeight': {
    label: 'Line height',
    summary: `The space each terminal line takes, as a multiple of the font size, ${range(config('lineHeight'))}. Larger is airier; 1 is tight.`,
    default: `The value from Settings › Terminal (${settingDefaultNum('lineHeight')}).`,
    apps: 'desktop',
  },
  'host.charset': {
    label: 'Charset',
    summary:
      'The character encoding the server speaks. The app converts in both directions; nothing changes on the server.',
    default: 'UTF-8.',
    example: 'ISO-8859-1, windows-1252, Shift_JIS',
    apps: 'desktop',
  },
  'host.termType': {
    label: 'Terminal type',
    summary:
      'What the app tells the server it is, as the TERM variable. Programs use it to decide which colours and keys work.',
    default: 'xterm-256color (Settings › Terminal › Advanced).',
    example: 'vt100 for very old equipment',
    apps: 'desktop',
  },
  'host.backspace': {
    label: 'Backspace sends',
    summary:
      'The character the Backspace key sends: DEL, which almost every system expects, or Ctrl-H. Ctrl+Backspace sends the other one.',
    default: 'DEL.',
    apps: 'desktop',
  },
} satisfies Record<string, FieldHelpEntry>

/**
 * Two entries have choices, which map an option key to the label shown for it; the key must match
 * the option it describes, while the label can be reworded freely. Several texts quote the label
 * of another field, such as “Record sessions”, so a new label has to be carried over there. The
 * tmux entries are marked mobile, and 'host.autocomplete' is marked desktop although its text
 * covers the phone too. The tmux name example shows the rule for a derived name: in “web-01
 * (prod)” the space and opening bracket become one hyphen and the closing bracket leaves none,
 * giving web-01-prod.
 */
export const hostSession = {
  'host.shellIntegration': {
    label: 'Shell integration',
    summary:
      'Lets the app see where each command starts and ends in bash or zsh, which is how it knows that a command is running and how a workspace is restored. For that it types a small script into the shell when the session starts.',
    default: 'Off.',
    caution:
      'It changes the prompt hooks of that shell session, and each command line you run is reported back to the app.',
    apps: 'desktop',
  },
  'host.autocomplete': {
    label: 'Autocomplete',
    summary:
      'Whether suggestions show while you type on this host, on desktop and on the phone. A host can only turn them off: while they are off in Settings › Terminal, it cannot turn them on. The offer of your saved password at a password prompt is not affected. While this is off, the commands that you run are not kept either.',
    default: 'On, following Settings › Terminal.',
    apps: 'desktop',
  },
  'host.autocompleteHostLookup': {
    label: 'Look up commands and options on the host',
    summary:
      "Whether autocomplete may ask this host for its installed commands, the options in its manual pages, and values such as branches, services and file names. The questions are fixed, read-only commands, run in the background over the session's connection and never typed into the terminal. Off, suggestions come from your history, snippets and the built-in command descriptions. The phone app follows the same switch.",
    default: 'On, following Settings › Terminal.',
    caution: 'The lookups run as your login user and show up on the host like any other command.',
    apps: 'desktop',
  },
  'host.tabColor': {
    label: 'Tab colour',
    summary:
      "A colour label on every session and SFTP tab of this host, and on its rows in Sessions and Hosts. Set on a group, every host in it gets the colour unless it sets its own; “None” removes the group's colour. An open tab can get another colour from its menu without changing the host. The colour syncs with the host.",
    default: "None, or the group's colour.",
    example: 'Red for production, green for staging',
    choices: {
      none: 'None',
      red: 'Red',
      orange: 'Orange',
      yellow: 'Yellow',
      green: 'Green',
      teal: 'Teal',
      blue: 'Blue',
      purple: 'Purple',
      pink: 'Pink',
    },
  },
  'host.smartHighlight': {
    label: 'Smart highlighting',
    summary:
      "Whether Velmarch colours what it recognises in this host's plain output: addresses, paths, sizes, log levels, file listings. A host can turn it on or off whatever Settings says; which kinds are coloured is set in Settings › Terminal. A program's own colours are never changed, and copying is unaffected.",
    default: 'Follows Settings › Terminal.',
  },
  'host.notify': {
    label: 'Notify me',
    summary: `What every session to this host notifies you about; “Notify me…” in a session's menu offers the same for that session only. A command counts once it has run for the time set in Settings › Notifications; output after silence means output after ${SILENCE_NOTIFY_SEC} seconds without any; going quiet means no output for the minutes set there, once per quiet spell; a matching line uses your rules there. The agent choice recognises the questions that command-line coding agents ask before they act, and a program sends its own notification by OSC 9, 777 or 99. Set on a group, it holds for every host in it that does not set its own.`,
    default: 'Nothing: a session notifies only about what you ask it to.',
    caution:
      "A notification can show a line of the host's output. A phone notifies only while the app is running or kept alive in the background.",
    choices: {
      command: 'When a command finishes',
      silence: 'On output after silence',
      quiet: 'When it goes quiet',
      bell: 'When the bell rings',
      input: 'When the session asks for input',
      match: 'When a line matches',
      agent: 'When a coding agent asks a question',
      remote: 'When the program sends a notification',
    },
  },
  'host.sessionLogging': {
    label: 'Session logging',
    summary:
      "Whether what this host's sessions print is recorded in Logs, on desktop and on the phone. Logging must also be on for the host's vault (Settings › Logs). A log stays on the device that recorded it unless “Sync session logs” is on there.",
    default: 'On, when the vault records logs.',
    caution: 'A log holds everything shown in the terminal, including any secret a command printed.',
    apps: 'desktop',
  },
  'host.recordSessions': {
    label: 'Record sessions',
    summary:
      'Records every session to this host from its start, with its timing and changes of size, for playback in Recordings (an asciicast file). A recording stays on this device, encrypted, and is never synced or uploaded. A red “Recording” badge shows while it runs. Set on a group, every host in it records unless it says otherwise; a single session can be recorded from its menu.',
    default: 'Off.',
    caution: 'A recording holds everything shown in the terminal, including any secret a command printed.',
    apps: 'desktop',
    learnMore: 'docs/session-recording.md',
  },
  'host.recordInput': {
    label: 'Also record what I type',
    summary:
      'With “Record sessions” on, the recording also keeps what you type, except after a prompt that asks for a secret, up to Enter, Ctrl-C or Ctrl-D. Such a prompt is a line ending in “password:”, “passphrase:”, “PIN:” and the like, also in the common European languages, Russian, Japanese, Chinese and Korean, and also when it echoes * for each key.',
    default: 'Off: only what the terminal showed is recorded.',
    caution:
      'Secrets the app cannot recognise are recorded: a password pasted into a command line, a token, or the answer to a prompt that is worded otherwise (“Verification code:”), is in another language or is not at the end of the last line.',
    apps: 'desktop',
    learnMore: 'docs/session-recording.md',
  },
  'host.metricsStrip': {
    label: 'CPU, memory and disk strip',
    summary:
      "A thin strip above this host's terminals shows its CPU use, its memory in use and how full its root file system is. Every 5 seconds while the terminal is on screen, Velmarch runs one short read-only command on a separate channel (/proc and df on Linux; sysctl, vm_stat and ps on macOS and FreeBSD), so nothing reaches your shell or its history. It pauses while the tab is hidden and stays hidden on a system it cannot read.",
    default: 'Off.',
    caution: 'On a server that allows only one channel per connection the strip stays empty.',
    apps: 'desktop',
  },
  'host.tmuxAttach': {
    label: 'Keep this session on the server',
    summary:
      'Runs SSH sessions to this host inside tmux, so that programs keep running when the phone sleeps, loses the network or closes the app. Each connect and reconnect attaches to the named tmux session, and creates it if it does not exist; jump hosts work too. Velmarch first checks on a separate channel that tmux is installed; if it is not, you are told and get a plain shell.',
    default: 'Off.',
    example: 'Start a long build, put the phone away, and find it still running later.',
    caution:
      'The attach command is typed into the shell, so it shows on screen and, unless the shell skips lines that start with a space, in its history. The startup command is typed only when the tmux session is made. Leaving tmux leaves you in the plain shell. Telnet and Mosh never use it.',
    apps: 'mobile',
  },
  'host.tmuxSession': {
    label: 'tmux session name',
    summary: `The tmux session to attach to. Left empty, it is made from the host's label: “web-01 (prod)” gives web-01-prod. Letters, digits, - and _, up to ${TMUX_SESSION_NAME_MAX} characters. Two hosts on the same server with the same name share one tmux session.`,
    default: "Made from the host's label.",
    example: 'build',
    apps: 'mobile',
  },
} satisfies Record<string, FieldHelpEntry>
