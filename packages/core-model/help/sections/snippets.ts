/*
 * Holds the help for writing, organising and running snippets, and for naming a workspace. A
 * single section is built at module load and keeps no state. The entries follow the way a snippet
 * is used: its name and script, its kind and macro steps, the values it asks for, then the hosts
 * it runs on and how the output comes back. Only the script's length limit is read from the
 * Snippet schema; the other limits, such as 256 characters for a name, are plain text.
 */
import { Snippet } from '../../snippets/snippets.ts'
import { maxLen, num } from '../limits.ts'
import { section } from '../entry.ts'

export const snippetEditor = section('Snippet', 'Snippets › New snippet', {
  'snippet.name': {
    label: 'Name',
    summary: 'The name of the snippet in your list. Required, up to 256 characters.',
    example: 'Restart nginx',
    altLabels: ['Snippet name'],
  },
  'snippet.description': {
    label: 'Description',
    summary: 'An optional line on what the snippet does, shown to whoever shares the vault.',
    apps: 'desktop',
  },
  'snippet.package': {
    label: 'Package',
    summary:
      'A folder for snippets that belong together. It only organises the list and does not affect how a snippet runs. A snippet is in one package or none; deleting a package keeps its snippets.',
    default: 'No package.',
  },
  'snippet.aiPrompt': {
    label: 'Describe what it should do',
    summary:
      'The AI provider set in Settings › AI writes the script into the Script field, and a name if there is none yet. Only this description is sent, and nothing is saved until you save.',
    example: 'Show the ten largest files under /var/log',
    caution: 'Generating replaces what the Script field holds.',
    altLabels: ['Describe the script (AI)'],
  },
  'snippet.script': {
    label: 'Script',
    summary: `Typed into the session exactly as written; several lines are allowed. {{name}} asks for a value before each run, and {{name:default}} offers a default. A shortcut and the command palette use it without asking. {{$HOST}}, {{$USER}}, {{$PORT}} and {{$NAME}} are filled in with the address, username, SSH port and label of the terminal's host. A local terminal has none of them, so give a default, as in {{$USER:root}}. Up to ${num(maxLen(Snippet.shape.script))} characters.`,
    example: 'tail -n {{lines:100}} /var/log/syslog',
    caution:
      "A value you are asked for goes in as typed, without quoting. A built-in goes in as data for the shell (sh, bash, zsh, dash, BusyBox), but sh -c, ssh host '…', eval, su -c, watch and arithmetic (let, $(( )), [[ -eq ]]) read it again, so only a plain name is accepted there. A value that needs quoting goes in only on a connected host whose login shell the app found to be POSIX or fish; other hosts (Windows, PowerShell, network devices) take plain values only. It is refused inside backquotes, ${…}, arithmetic, a comment or a here-document, right after a backslash, or with a control character. A backslash in the script's single-quoted text stops a later quoted built-in in a terminal or under fish, but not with Collect results. Put -- before a built-in that may begin with -.",
  },
  'snippet.shortcut': {
    label: 'Keyboard shortcut',
    summary:
      'Runs the snippet in the terminal that has the focus, as Run does: a note is pasted, and a snippet that asks for a value opens the side panel. Click the field and press the keys; Backspace or Clear removes them. Kept on this device only, not with the snippet.',
    example: 'Ctrl+Alt+R',
    caution:
      "It works only while a terminal has the focus. Refused are the app's own shortcuts, another snippet's, a key without Ctrl, Alt or Cmd (function keys aside), and Ctrl or Alt with a single key (Ctrl+C, Alt+B), which the terminal needs.",
    apps: 'desktop',
  },
  'snippet.kind': {
    label: 'Kind',
    summary:
      'A command is typed into the session and, with Run, followed by Enter. A note is only ever pasted, without Enter, even as a startup snippet. A macro is a list of steps in one terminal: it types, waits for output and answers a password prompt with a secret from its vault. Notes and macros cannot run in all tabs or on several hosts, and a macro is never pasted or used as a startup snippet.',
    default: 'Command.',
    caution: 'An older version of the app treats a note as a command that can be run, and does not show macros at all.',
    choices: { command: 'Command', note: 'Note', macro: 'Macro' },
  },
  'snippet.macroSteps': {
    label: 'Steps',
    summary:
      'One step per line, run in order in the terminal you start it in. “send” types the rest of the line and Enter, with variables and built-ins filled in as in a script. “wait for” with a text in double quotes or a /pattern/ (no back-references or look-around) waits until the output shows it, for 30 seconds or the time after it (10s, up to 3600s). “send secret” with identity, key or host and a quoted name types that saved password or passphrase and Enter. “pause 500ms” or “pause 2s” waits, and # begins a comment. A step that times out stops the macro and names its line; Cancel stops it at any time.',
    example:
      'send sudo -i\nwait for "password for"\nsend secret identity "Ops admin"\nwait for /[#$] $/ 10s\nsend systemctl restart nginx',
    caution:
      "A secret comes only from the macro's own vault and goes only into a session it belongs to, never a local terminal. It is typed only right after a wait whose line is still the last one and is a password prompt ending in “:”; otherwise the macro stops. It is never written to the window, the scrollback, recordings, logs, the AI or a shared session, unless a program on the host shows what is typed. The macro also stops when a pattern takes too much work, or a secret gets the same password prompt again or no answer. While the app is locked, it types nothing, and then waits until you continue it.",
  },
  'snippet.variable': {
    label: 'A variable of the script',
    summary: 'The value for a {{name}} in the script. It is inserted exactly as you type it; a line break is refused.',
    default: 'The default written in the script, if it has one.',
    altLabels: ['Variables'],
  },
  'snippetPackage.name': {
    label: 'Name',
    summary: 'The name of the package, a folder for snippets that belong together.',
    example: 'Docker',
    altLabels: ['New package'],
  },
  'snippet.moveVault': {
    label: 'Target vault',
    summary: 'The vault the snippet is copied or moved into. Everyone with access to that vault can use it.',
    apps: 'desktop',
  },
  'snippetRun.hosts': {
    label: 'Hosts',
    summary: 'The hosts you tick, or (By tag rule) those that carry the chosen tags when the snippet runs.',
    apps: 'desktop',
  },
  'snippetRun.output': {
    label: 'How it runs',
    summary:
      "“Open terminals” opens a new SSH session for each host in one tab and types the script at its first prompt, in place of its startup command. “Collect results” runs it on four hosts at a time over a separate channel, types nothing into a terminal, and shows each host's status, exit status, duration and last lines. Show output has the last 64 KB, and “Run again” repeats it on the hosts where it failed.",
    default: 'Open terminals.',
    caution:
      'With “Collect results”, a command that asks a question gets no answer. It may end at once, or wait until you stop it.',
    apps: 'desktop',
  },
  'snippetRun.saveTargets': {
    label: 'Save these targets as default',
    summary:
      'Remembers the ticked hosts or the tag rule with the snippet. A saved tag rule picks its hosts again each time. Those of another vault than the snippet are left out.',
    default: 'Off.',
    apps: 'desktop',
  },
  'workspace.name': {
    label: 'Workspace name',
    summary:
      'A workspace is a saved set of tabs and split panes with the hosts in them, which you reopen in one go. Required, up to 256 characters.',
    example: 'Morning checks',
    apps: 'desktop',
  },
})
