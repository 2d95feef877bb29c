/*
 * Assembles the help for the advanced part of the host form into one section: entries written here
 * first, then those spread in from hostExtras. Static advice is plain text, while many limits and
 * defaults are computed: config() picks a limit by name, range() and maxLen() turn it into words
 * or a number, and settingDefaultNum() reads the default of a setting. These calls run once, at
 * module load, so the finished strings stay fixed afterwards and a name the helpers cannot resolve
 * shows up at import, not when the help is opened.
 */
import { Port } from '../../base.ts'
import { config, maxLen, range, settingDefaultNum } from '../limits.ts'
import { section } from '../entry.ts'
import { hostExtras } from './host-extras.ts'

/**
 * The spread of hostExtras comes last, so an entry there with the same key replaces the one above
 * it. Limits and defaults use different names: 'connectTimeoutSec' goes to config(), but
 * 'ssh.connectTimeoutSec' to settingDefaultNum(). Some figures are typed by hand and do not follow
 * the code: 8 jump hosts, 4096 characters for a variable, proxy port 1080, and the reconnect waits
 * of 1, 2, 4, 8 and 16 seconds, which add up to 31 seconds before the once-a-minute tries. The
 * keys up to 'host.backspace' also occur in hostConnection and hostTerminal as separate texts, so
 * an edit here does not reach those.
 */
export const hostAdvanced = section(
  'Host: advanced',
  'The host or group editor › Advanced (desktop); the lower sections of the form (mobile)',
  {
    'host.startupSnippet': {
      label: 'Startup snippet',
      summary:
        'A saved snippet that is typed into the session, followed by Enter, as soon as the session looks ready, and again after each reconnect. It is used instead of the startup command; if the snippet has been deleted, the command is used.',
      default: 'None.',
      caution:
        'It is typed where the cursor is, as if by you, so it shows in the terminal and the shell history. It runs again after every reconnect, so it must be safe to repeat.',
      apps: 'desktop',
    },
    'host.startupCommand': {
      label: 'Startup command',
      summary: `Typed into the session, followed by Enter, as soon as it looks ready: at the first prompt when shell integration reports one, otherwise after half a second without output. It is typed again after each reconnect, automatic or not, because that starts a new shell. Up to ${maxLen(config('startupCommand'))} characters.`,
      default: 'None.',
      example: 'cd /srv/app && tmux attach || tmux',
      caution:
        'It is typed, not run separately: on a slow login, or at a Telnet login prompt, it can land in whatever is on screen. It shows in the terminal and the shell history, must be safe to repeat and must never hold a password.',
    },
    'host.proxy': {
      label: 'Proxy',
      summary:
        "Connects through a SOCKS5, SOCKS4 or HTTP proxy instead of directly. An HTTP proxy is asked for a plain tunnel (CONNECT), so it must allow that for the server's port. With jump hosts, the proxy carries the connection to the first one only.",
      default: 'None (connect directly).',
      caution: 'Mosh cannot be used on a host that has a proxy.',
    },
    'host.proxyHost': {
      label: 'Proxy host',
      summary: 'The address of the proxy: a host name or an IP address.',
      example: 'proxy.example.com',
    },
    'host.proxyPort': {
      label: 'Proxy port',
      summary: `The port the proxy listens on, ${range(Port)}.`,
      default:
        '1080 is filled in whatever the proxy type; that is the usual SOCKS port, so change it for an HTTP proxy (often 3128 or 8080).',
      example: '1080 for SOCKS, 3128 or 8080 for HTTP',
    },
    'host.proxyUsername': {
      label: 'Proxy username',
      summary:
        'The user name the proxy itself asks for, if it asks for one; not your account on the server. SOCKS4 has no real login: it is only sent a name, its "user ID", which most proxies ignore.',
      default: 'None.',
      altLabels: ['SOCKS4 user ID'],
    },
    'host.proxyPassword': {
      label: 'Proxy password',
      summary: 'The password the proxy itself asks for. SOCKS4 has no passwords, so the field is hidden for it.',
      default: 'None.',
      caution:
        "An HTTP proxy receives it with basic encoding only, readable by anyone on the way to the proxy. It is stored and synced like the host's password.",
    },
    'host.jumpHosts': {
      label: 'Host chain (jump hosts)',
      summary:
        "The servers to pass through, in order, when the host cannot be reached directly (ProxyJump in ssh; often called a bastion). The app logs in to the first with its own saved login, tunnels through it to the next, and so on to this host. At most 8, each a saved host of the same vault. The first one's own jump hosts are passed through as well; only this host's proxy is used, never a jump host's.",
      default: 'Direct connection, or the chain of the group.',
      example: 'bastion → this host',
      caution:
        'Each jump host can see where you connect next. Mosh cannot be used through jump hosts, and Telnet ignores them.',
      altLabels: ['Add a jump host'],
    },
    'host.env': {
      label: 'Environment variables',
      summary:
        "Named values handed to the remote shell when it starts, in SSH sessions only. A name is letters, digits and underscores and does not start with a digit; a value is at most 4096 characters. A host's list replaces its group's as a whole; the two are never merged.",
      default: 'None.',
      example: 'LANG = en_US.UTF-8',
      caution:
        'Most servers accept only the names after AcceptEnv in their sshd_config (often just LANG and LC_*) and silently drop the rest. Values are stored and synced as ordinary settings, so keep secrets out of them.',
    },
    'host.connectTimeout': {
      label: 'Connect timeout (s)',
      summary: `How many seconds to wait for the server to answer, and then for the login handshake, before giving up. Raise it for a slow or distant link. ${range(config('connectTimeoutSec'))}.`,
      default: `${settingDefaultNum('ssh.connectTimeoutSec')} seconds (Settings › Connections & SSH).`,
      apps: 'desktop',
    },
    'host.autoReconnect': {
      label: 'Auto-reconnect',
      summary:
        'A session that drops is connected again without asking: 5 quick tries after 1, 2, 4, 8 and 16 seconds, then one a minute while its tab is open, and at once when the network changes or the device wakes. Stop trying ends it, and so do a refused host key and a cancelled login. A login that the server or a jump host refuses is never tried once a minute or after a network change, so it cannot lock your account out. Running port forwards try up to 10 times over about 5 minutes, and when the network changes; one that needs approval again waits for it.',
      default: 'On (Settings › Connections & SSH).',
      caution:
        'A reconnect reuses a password you typed earlier in this run of the app (on the phone: until it locks, you log out, or it stays in the background for the auto-lock time). A key passphrase is reused only if you ticked Remember.',
    },
    'host.keepaliveInterval': {
      label: 'Keepalive interval (s)',
      summary: `A keep-alive is a tiny "are you there?" sent while the connection is quiet, so that routers and firewalls do not drop it and a dead link is noticed. This is the number of seconds between them; 0 turns them off. ${range(config('keepaliveIntervalSec'))}.`,
      default: `${settingDefaultNum('ssh.keepaliveIntervalSec')} seconds (Settings › Background & keep-alive).`,
      apps: 'desktop',
    },
    'host.keepaliveCountMax': {
      label: 'Keepalive max missed',
      summary: `How many keep-alives in a row may go unanswered before the connection is declared lost and closed. With the defaults that is about a minute and a half. ${range(config('keepaliveCountMax'))}.`,
      default: `${settingDefaultNum('ssh.keepaliveCountMax')} (Settings › Background & keep-alive).`,
      apps: 'desktop',
    },
    'host.agentForwarding': {
      label: 'Agent forwarding',
      summary:
        'Lets the server use your keys to log in to a further server. It can ask for signatures and can never read the keys. "Auth key" offers only the key that logged you in, and nothing after a login with a password or a key of your computer\'s SSH agent. "All keys" offers the keys of this host and its jump hosts, leaving out security keys and encrypted keys whose passphrase is neither saved nor remembered. For terminals only, never for SFTP or port forwards.',
      default: 'Off (Settings › Connections & SSH).',
      caution:
        'While you are connected, anyone with administrator rights on that server can log in elsewhere as you with the forwarded keys.',
    },
    'host.legacyAlgorithms': {
      label: 'Allow legacy algorithms',
      summary:
        'Also offers old methods that modern SSH has dropped: SHA-1 key exchange and signatures, CBC ciphers and ssh-rsa host keys. For an old router, switch or server that refuses to connect without them.',
      default: 'Off (Settings › Connections & SSH › Advanced).',
      caution: 'These methods are weak. Leave this off for anything that can be reached from the internet.',
      apps: 'desktop',
    },
    'host.pqc': {
      label: 'Post-quantum key exchange',
      summary:
        'Prefers the post-quantum key exchange mlkem768x25519 when the server supports it. The usual methods are still offered after it.',
      default: 'On (Settings › Connections & SSH › Advanced).',
      apps: 'desktop',
    },
    'host.sftpStartPath': {
      label: 'SFTP start path',
      summary:
        'The folder the file browser opens in for this host the first time. After that the app remembers the folder you were last in.',
      default: 'Your home folder on the server.',
      example: '/var/www',
      apps: 'desktop',
    },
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
    ...hostExtras,
  },
)
