import { range, setting, settingDefaultNum } from '../limits.ts'
import { section } from '../entry.ts'

/**
 * Entry keys are the setting id with "settings." in front: 'settings.ssh.connectTimeoutSec' pairs
 * with setting('ssh.connectTimeoutSec'), so renaming a setting means changing both strings. The
 * middle part varies (ssh, hosts, terminal, background), so a key's prefix does not tell which
 * section holds it. The text from range sits inside a sentence, with the unit or full stop added
 * after it. "About two minutes" for lost keep-alives is typed in, though both defaults are looked
 * up: it is interval times count, as 30 seconds times 4 would give 120, so recheck it when either
 * default changes. In agentPath each displayed backslash is written twice.
 */
export const settingsSsh = section(
  'Settings: Connections & SSH',
  'Settings › Connections & SSH; Settings › Background & keep-alive',
  {
    'settings.ssh.connectTimeoutSec': {
      summary: `How long to wait for a server to answer and to prove its identity. The login itself has no limit. Raise it for slow or distant links. ${range(setting('ssh.connectTimeoutSec'))} seconds; a host or group can set its own.`,
      default: `${settingDefaultNum('ssh.connectTimeoutSec')} seconds.`,
    },
    'settings.ssh.autoReconnect': {
      summary:
        'A session that drops is reconnected without asking: five quick tries after 1, 2, 4, 8 and 16 seconds, then one a minute while its tab is open, and at once when the network changes or the device wakes. On the phone the tries wait in the background, unless “Keep sessions alive in background” is on. A running port forward tries up to 10 times over about 5 minutes, and at once when the network changes. A host or group can set its own.',
      default: 'On.',
    },
    'settings.ssh.hostKeyPolicy': {
      summary:
        "The app remembers each server's host key in Known hosts. For a server it sees for the first time, “Ask” shows the fingerprint and lets you accept it, and “Strict” refuses it. A server whose key has changed is always stopped with a warning, and you can continue only by choosing Replace key. A key set to “Always refuse” is refused without a question.",
      default: 'Ask.',
      caution:
        "Accepting a fingerprint unchecked lets others intercept the connection. Compare it with the one the server's administrator gives you.",
      choices: { ask: 'Ask', strict: 'Strict' },
    },
    'settings.ssh.agentForwarding': {
      summary:
        'Lets a server use your keys to log in to other servers; this is the value for hosts that set none. “Auth key” offers only the key that logged you in, and nothing after a login with a password. “All keys” offers the keys of the host and its jump hosts, leaving out security keys and encrypted keys whose passphrase is neither saved nor remembered. For terminals only, never for SFTP or port forwards.',
      default: 'Off.',
      caution:
        'While you are connected, anyone with administrator rights on the server can log in elsewhere as you. Leave it off here, and turn it on for the hosts you trust.',
      choices: { off: 'Off', 'auth-key': 'Auth key', 'all-keys': 'All keys' },
    },
    'settings.ssh.systemAgent': {
      summary:
        "Offers the keys of the agent chosen under “SSH agent” to every saved host, after the host's own key and password. Addresses and commands that you type always use it, and so do your own hosts that have no key, or for which ~/.ssh/config names one, as with ssh. The keys stay in the agent, which is only asked to sign; nothing happens while it is not running. Kept on this computer, not synced.",
      default: 'Off.',
      caution:
        'Each key offered counts as a login attempt, so a server that takes only keys can refuse you when the agent holds many.',
      apps: 'desktop',
      learnMore: 'docs/ssh-agents.md',
    },
    'settings.ssh.agentSource': {
      summary:
        '“System agent (SSH_AUTH_SOCK)” is the agent that this variable names on Linux and macOS; on Windows it is the OpenSSH Authentication Agent service, or Pageant when the variable names its pipe. “1Password” and “Bitwarden” work once you turn their agent on in their own settings; the app finds the socket (on Windows, the OpenSSH agent pipe). “Custom socket or pipe” uses the path under “Agent socket or pipe”. Each choice shows whether its agent is running, and Test lists its keys.',
      default: 'System agent (SSH_AUTH_SOCK).',
      caution:
        'A password manager asks you in its own window to approve each login, and the connection waits for your answer.',
      apps: 'desktop',
      learnMore: 'docs/ssh-agents.md',
      choices: {
        system: 'System agent (SSH_AUTH_SOCK)',
        '1password': '1Password',
        bitwarden: 'Bitwarden',
        custom: 'Custom socket or pipe',
      },
    },
    'settings.ssh.agentPath': {
      summary:
        "The full path of the agent's socket, such as /run/user/1000/gnupg/S.gpg-agent.ssh, or on Windows its named pipe, such as \\\\.\\pipe\\openssh-ssh-agent. It must be on this computer, never a network address. Typing a path selects “Custom socket or pipe”; with none, Custom uses the system agent.",
      default: 'Empty.',
      apps: 'desktop',
      learnMore: 'docs/ssh-agents.md',
    },
    'settings.ssh.configLink': {
      summary:
        "Shows every host of your OpenSSH config file in the folder “SSH config”, which follows changes to the file within seconds. Editing such a host writes the change back line by line, leaving comments, order and other directives as they were. Connecting uses ProxyCommand, ProxyJump, IdentityFile, CertificateFile, IdentitiesOnly, IdentityAgent, User, Port, ForwardAgent, the forwards and ServerAliveInterval; a host's details list the rest. Hosts from included files are shown and never changed. The folder stays on this computer and is not synced.",
      default: 'Off.',
      caution:
        'A ProxyCommand runs a program on this computer at each connection, as it does with ssh. Your edits are written to the real ~/.ssh/config.',
      apps: 'desktop',
    },
    'settings.hosts.reachability': {
      summary:
        'Each host shows how long its SSH port took to accept a connection, or a red exclamation mark when it does not answer. Only hosts on screen are checked, about once a minute, by opening a TCP connection and closing it at once. There is no handshake or login, so a check never starts a two-factor prompt or counts as a failed login. A host behind a jump host, a proxy or port knocking shows a question mark.',
      default: 'Off.',
      caution:
        'The server sees each check and may log it. With many hosts, or a list left open for hours, the checks add up, and a firewall that counts connections could block this device.',
    },
    'settings.ssh.legacyAlgorithms': {
      summary:
        "Offers old methods to every server: SHA-1 key exchange and signatures, CBC ciphers and ssh-rsa host keys. Better to turn it on only for the one host that needs it, in that host's advanced settings on desktop.",
      default: 'Off.',
      caution: 'These methods are weak.',
    },
    'settings.ssh.pqc': {
      summary:
        'Prefers mlkem768x25519, a key exchange that also resists a future quantum computer, where the server supports it. The usual methods are still offered. Turn it off only if servers misbehave with it.',
      default: 'On.',
    },
    'settings.ssh.keepaliveIntervalSec': {
      summary: `A keep-alive is a small message sent while a connection is quiet, so that routers keep it open and a dead link is noticed. This is the time between them, ${range(setting('ssh.keepaliveIntervalSec'))} seconds. It applies from the next connection; a host or group can set its own.`,
      default: `${settingDefaultNum('ssh.keepaliveIntervalSec')} seconds.`,
      caution: 'With Off (0), a connection that died silently is noticed only when you type.',
      altLabels: ['SSH keepalive interval'],
    },
    'settings.ssh.keepaliveCountMax': {
      summary: `How many keep-alives in a row may go unanswered before the connection is declared lost and closed; auto-reconnect then takes over if it is on. With the defaults that is about two minutes. ${range(setting('ssh.keepaliveCountMax'))}.`,
      default: `${settingDefaultNum('ssh.keepaliveCountMax')}.`,
    },
    'settings.background.keepAlive': {
      summary:
        'Connections keep running after you leave the app. Android shows a notification with buttons to disconnect; iOS allows only a short grace period.',
      default: 'On.',
      caution: 'With this off, the system may close your connections soon after you switch away.',
      apps: 'mobile',
    },
    'settings.terminal.connectScreen': {
      summary:
        "While a session connects, a screen shows the way to the host through each jump host or proxy, the step it is on and any question (a host key, a password, a passphrase, a code). “Always” shows it for every connection, for as long as “Connecting animation” says. “Only when it takes longer than a moment” skips it for a fast connection, unless there is a question or a failure. “Never” keeps the state in the session's header and asks in dialogs.",
      default: 'Always.',
      choices: { always: 'Always', slow: 'Only when it takes longer than a moment', never: 'Never' },
    },
    'settings.terminal.connectPace': {
      summary:
        'How the connecting screen plays the way to the host, ticking each check in turn. “Full” takes about 5 seconds for a direct connection, 8 through one jump host and 11 through two, never more than 12. “Quick” takes about 3 seconds for a direct connection and 4.5 through one jump host, never more than 8. “Off” shows the screen only while the connection is really being made. The connection is never slowed: what you type in the meantime reaches it, and a key, click or tap ends the animation once it is ready. A reconnect is never slower than Quick, a local terminal skips the screen, and with reduced motion nothing moves.',
      default: 'Full.',
      choices: { full: 'Full', quick: 'Quick', off: 'Off' },
    },
    'settings.terminal.localEcho': {
      summary:
        "Shows what you type at once, underlined, until the host's own echo takes its place. “When the link is slow” starts once typing takes more than 100 ms to come back; “Always” from the first key. Only plain typing at the end of a line is shown ahead. Control keys, arrows, Backspace, pastes and full-screen programs wait for the host.",
      default: 'Off.',
      caution:
        'Nothing is shown ahead at a password or passphrase prompt, or before the host has echoed a key on that line. A guess is taken back when the host shows something else, or has not echoed it within about a second (three echo times on a slow link); then nothing is guessed until the next line.',
      choices: { off: 'Off', auto: 'When the link is slow', always: 'Always' },
    },
    'settings.terminal.predictiveText': {
      summary:
        "The on-screen keyboard treats the terminal as an ordinary text field, with suggestions, corrections and swipe typing. Each letter is still sent at once; a correction arrives as erases and the corrected word. Off, “Keyboard mode” decides, and in its plain text mode the keyboard's own corrections are not applied. A password prompt makes it a password field either way.",
      default: 'Off.',
      caution:
        'An autocorrection rewrites what you typed at the prompt, and a keyboard may hold a letter back while it decides on a word.',
      apps: 'mobile',
    },
    'settings.terminal.keyboardMode': {
      summary:
        "What kind of field the terminal is to Android's keyboard while predictive text is off. “Plain text (recommended)” keeps emoji, clipboard, suggestion bar and swipe typing, but commands arrive as typed: nothing is capitalised or corrected unless you tap a suggestion. While the host asks for a password it switches to Strict automatically and shows “Password entry: suggestions off”. “Terminal (like Termux)” takes key presses only. “Strict” is a password field: every key is sent at once, and nothing is suggested or learned. The key row, Ctrl, Alt, Backspace and Enter work the same in all, and text is sent as UTF-8. A change applies at once, also from “Keyboard” in a session's tools.",
      default:
        'Plain text (recommended). An install that had never changed this setting moves from Strict to Plain text with the update; a mode that was chosen stays.',
      caution:
        'A password prompt is recognised by “password”, “passphrase”, “PIN” or “passcode” before a colon at the end of the line. For a secret asked in other words, switch to Strict first or use Compose with “Hide what I type”. Keyboards differ, so another mode may help.',
      apps: 'mobile',
      choices: { text: 'Plain text (recommended)', terminal: 'Terminal (like Termux)', strict: 'Strict' },
    },
    'settings.terminal.shakeAction': {
      summary:
        'On Android, a firm shake sends a key to the terminal on screen: “Up arrow” recalls the previous command, “Tab” completes, “Esc” and “Ctrl+C” are those keys. The motion sensor is read only while a terminal is open and this is not Off, and at most one shake a second counts.',
      default: 'Off.',
      caution: 'A shake also happens by accident, and “Ctrl+C” stops whatever is running.',
      apps: 'mobile',
      choices: { off: 'Off', up: 'Up arrow', tab: 'Tab', escape: 'Esc', 'ctrl-c': 'Ctrl+C' },
    },
    'settings.background.disconnectAfterMin': {
      summary: `Closes every session, file browser and port forward once the app has been in the background this long. ${range(setting('background.disconnectAfterMin'))} minutes; 0 never disconnects.`,
      default: 'Never.',
      caution: 'Whatever still runs in those sessions is cut off, with any unsaved work.',
      apps: 'mobile',
    },
    'settings.background.wakeLock': {
      summary:
        'Keeps the processor awake while connections are open, so that they do not freeze with the screen off. It uses more battery.',
      default: 'On.',
      apps: 'mobile',
    },
    'settings.background.wifiLock': {
      summary: 'Keeps Wi-Fi awake while connections are open. It uses more battery.',
      default: 'On.',
      apps: 'mobile',
    },
  },
)

/**
 * Kept as an export of its own although its menu path repeats the first half of the one used for
 * the connection settings above, so a renamed settings page has to be changed in both calls. The
 * entry carries no choices because the setting is a plain on or off, and its default is typed
 * text, not looked up. The summary makes promises about behaviour: no connection before Connect is
 * chosen, a password in the link ignored, nothing in it run. Whoever changes how links are handled
 * has to revise these sentences in the same step, since users decide from them whether to turn the
 * setting on.
 */
export const settingsLinks = section('Settings: links', 'Settings › Connections & SSH', {
  'settings.links.handleSsh': {
    summary:
      'Makes Velmarch the program your system opens for an ssh:// link in a browser, a wiki or a chat. A link never connects by itself: the app shows its host, user and port and waits for you to choose Connect. A password in a link is never used, and nothing in it is run. Off, the app is not registered for such links, and shows one only if you start the app with it yourself.',
    default: 'Off.',
    caution:
      'Anyone can put such a link on a page, and it can name a server that only looks like yours. Read the host before you connect.',
  },
})
