/*
 * Supplies help entries for reaching a host, as three plain maps: how to connect and log in over
 * SSH, the other protocols, and waking or knocking before the connection. Unlike a finished
 * section, these maps have no title or location, so whoever imports them decides where they are
 * shown. Numbers come from two sources: allowed ranges from the limit helpers, and defaults from
 * settings or from the constants of the wake and knock modules. They are written into the strings
 * at module load. The FieldHelpEntry import is a type only and leaves nothing at run time.
 */
import { Port } from '../../base.ts'
import { KNOCK_DELAY_DEFAULT_MS, KNOCK_MAX_PORTS } from '../../hosts/knock.ts'
import { WAKE_DEFAULT_ADDRESS, WAKE_DEFAULT_PORT, WAKE_WAIT_DEFAULT_SEC } from '../../hosts/wake.ts'
import { config, maxLen, range, settingDefaultNum } from '../limits.ts'
import type { FieldHelpEntry } from '../entry.ts'

/**
 * The satisfies clause checks the shape of the entries but keeps their exact keys in the type.
 * Annotating the constant as Record<string, FieldHelpEntry> instead would widen the keys to
 * string, and a mistyped key used elsewhere would no longer be caught by the compiler. The output
 * of range() is used both after a comma, as in the proxy port, and as a sentence of its own, as in
 * the connect timeout, so its wording has to read well in both places. settingDefaultNum() has to
 * give a bare number, because the word "seconds" is added here for the timeout but not for the
 * missed count.
 */
export const hostConnection = {
  'host.startupSnippet': {
    label: 'Startup snippet',
    summary:
      'A saved snippet that is typed into the session, followed by Enter, at the first prompt of the shell, and again after each reconnect. It is used instead of the startup command; if the snippet has been deleted, the command is used.',
    default: 'None.',
    caution:
      'It is typed where the cursor is, as if by you, so it shows in the terminal and the shell history. It runs again after every reconnect, so it must be safe to repeat.',
    apps: 'desktop',
  },
  'host.startupCommand': {
    label: 'Startup command',
    summary: `Typed into the session, followed by Enter, at the first prompt of the shell. It is not typed into a pager, a menu or a login question: the terminal then says that the command is waiting, and offers to type it. It is typed again after each reconnect, automatic or not, because that starts a new shell. Up to ${maxLen(config('startupCommand'))} characters.`,
    default: 'None.',
    example: 'cd /srv/app && tmux attach || tmux',
    caution:
      'It is typed, not run separately. It shows in the terminal and the shell history, must be safe to repeat and must never hold a password.',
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
      'The username the proxy itself asks for, if it asks for one; not your account on the server. SOCKS4 has no real login: it is only sent a name, its “user ID”, which most proxies ignore.',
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
    summary: `How many seconds to wait for the server to answer and to prove its identity before giving up. The login itself has no limit. Raise it for a slow or distant link. ${range(config('connectTimeoutSec'))}.`,
    default: `${settingDefaultNum('ssh.connectTimeoutSec')} seconds (Settings › Connections & SSH).`,
    apps: 'desktop',
  },
  'host.autoReconnect': {
    label: 'Auto-reconnect',
    summary:
      'A session that drops is reconnected without asking: 5 quick tries after 1, 2, 4, 8 and 16 seconds, then one a minute while its tab is open, and at once when the network changes or the device wakes. Stop trying ends it, and so do a refused host key and a cancelled login. A login that the server or a jump host refuses is not tried again every minute or after a network change, so that it cannot lock your account. Running port forwards try up to 10 times over about 5 minutes, and when the network changes; one that needs approval again waits for it.',
    default: 'On (Settings › Connections & SSH).',
    caution:
      'A reconnect reuses a password you typed earlier in this run of the app (on the phone: until it locks, you log out, or it stays in the background for the auto-lock time). A key passphrase is reused only if you ticked Remember.',
  },
  'host.keepaliveInterval': {
    label: 'Keepalive interval (s)',
    summary: `A keep-alive is a tiny “are you there?” sent while the connection is quiet, so that routers and firewalls do not drop it and a dead link is noticed. This is the number of seconds between them; 0 turns them off. ${range(config('keepaliveIntervalSec'))}.`,
    default: `${settingDefaultNum('ssh.keepaliveIntervalSec')} seconds (Settings › Background & keep-alive).`,
    apps: 'desktop',
  },
  'host.keepaliveCountMax': {
    label: 'Keepalive max missed',
    summary: `How many keep-alives in a row may go unanswered before the connection is declared lost and closed. With the defaults that is about two minutes. ${range(config('keepaliveCountMax'))}.`,
    default: `${settingDefaultNum('ssh.keepaliveCountMax')} (Settings › Background & keep-alive).`,
    apps: 'desktop',
  },
  'host.agentForwarding': {
    label: 'Agent forwarding',
    summary:
      'Lets the server use your keys to log in to other servers. It can ask for signatures, but never read the keys. “Auth key” offers only the key that logged you in, and nothing after a login with a password. “All keys” offers the keys of this host and its jump hosts, leaving out security keys and encrypted keys whose passphrase is neither saved nor remembered. For terminals only, never for SFTP or port forwards.',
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
} satisfies Record<string, FieldHelpEntry>

/**
 * These entries are all marked desktop, although the Mosh text also says what the phone app does
 * with such a host: apps does not stand for where the stored setting has an effect. The Telnet
 * range comes from the shared Port limit, while its default of 23 is typed by hand. The three Mosh
 * entries point to the same document through learnMore, so moving that document means changing
 * three strings. The port range is written LOW:HIGH with both ends counted: 60000:61000 covers
 * 1001 ports, and a firewall has to let through the same span.
 */
export const hostProtocols = {
  'host.telnetPort': {
    label: 'Telnet port',
    summary: `The port used when you open this host with Telnet instead of SSH, ${range(Port)}. Telnet has no login the app can answer for you: the server asks for your username and password in the terminal, and the app saves neither.`,
    default: '23.',
    caution: 'Telnet is not encrypted. Everything you type, passwords included, can be read on the network.',
    apps: 'desktop',
  },
  'host.moshEnabled': {
    label: 'Mosh-compatible session',
    summary:
      'Opens the host as a Mosh-compatible session, which survives changing networks and sleep and echoes your typing at once. The app logs in over SSH first, then switches. The server needs mosh-server and its UDP ports open; this computer needs mosh-client (macOS and Linux, not Windows). The phone app connects such a host over plain SSH.',
    default: 'Off.',
    caution:
      'With jump hosts or a proxy, or without mosh-client, the host fails to connect: on desktop it does not fall back to SSH. Mosh sessions are not recorded in the session log, and their autocomplete does not ask the host.',
    apps: 'desktop',
    learnMore: 'docs/mosh.md',
  },
  'host.moshServerCommand': {
    label: 'Mosh server command',
    summary:
      "The program started on the server for Mosh. Set it only when mosh-server is not on the server's PATH: its name or full path alone, without arguments.",
    default: 'mosh-server.',
    example: '/usr/local/bin/mosh-server',
    apps: 'desktop',
    learnMore: 'docs/mosh.md',
  },
  'host.moshPortRange': {
    label: 'Mosh UDP port range',
    summary:
      "The UDP port, or the range of ports written LOW:HIGH, that the server may use for Mosh. Match it to what the server's firewall lets through.",
    default: 'Left to mosh-server (60000 to 61000 on most systems).',
    example: '60000:61000',
    apps: 'desktop',
    learnMore: 'docs/mosh.md',
  },
} satisfies Record<string, FieldHelpEntry>

/**
 * None of these entries sets apps. Defaults come from the wake and knock constants and ranges from
 * config(), so a changed constant reaches the text by itself. Keep units out of range(): the knock
 * delay adds " milliseconds" after it. In the example 7000 8000:udp 9000 the knocks are TCP, UDP
 * and TCP, in that order. The pause follows the last knock too, so three knocks cost three pauses
 * before the connection starts: at 200 ms, 600 ms. The waiting time is tied to “Wake before
 * connecting” by its label, so renaming that label means editing the text of 'host.wakeWaitSec' as
 * well.
 */
export const hostWaking = {
  'host.wakeMac': {
    label: 'Wake-on-LAN MAC address',
    summary:
      'The hardware address of the network card that wakes the machine. With it the host has a Wake action: this device sends the “magic packet” that starts a sleeping or switched-off machine whose firmware has Wake-on-LAN turned on. The packet goes through no server, so it reaches a machine on your local network, or one whose router passes it on.',
    default: 'None: no Wake action.',
    example: '52:54:00:ab:cd:ef (also 52-54-00-ab-cd-ef or 5254.00ab.cdef)',
    caution:
      'Look the address up while the machine is awake (ip link on Linux, ipconfig /all on Windows). A machine that is unplugged, or whose card is turned off, cannot hear the packet.',
  },
  'host.wakeAddress': {
    label: 'Wake-on-LAN broadcast address',
    summary:
      "Where the magic packet is sent. The default reaches every machine on this device's own network segment. Use another subnet's broadcast address when its router forwards the packet, or the machine's own address when a router keeps it reachable while it sleeps.",
    default: `${WAKE_DEFAULT_ADDRESS} (this network).`,
    example: '192.168.1.255',
  },
  'host.wakePort': {
    label: 'Wake-on-LAN port',
    summary: `The UDP port the magic packet is sent to. Network cards react on any port, but some routers forward only port 7 or 9. ${range(config('wakePort'))}.`,
    default: `${WAKE_DEFAULT_PORT}.`,
  },
  'host.wakeBeforeConnect': {
    label: 'Wake before connecting',
    summary:
      'Every connection to this host (terminal, files, port forwards) first sends the magic packet, waits until the SSH port answers, for at most the time set below, and then logs in. The check only opens and closes a connection, and a host that is already awake answers at once.',
    default: 'Off.',
    caution:
      'Behind a jump host or a proxy the port cannot be checked from here, so the app waits the whole time before it connects.',
  },
  'host.wakeWaitSec': {
    label: 'Wait for it to wake (s)',
    summary: `How many seconds “Wake before connecting” waits for the host to answer before it tries to log in anyway. A machine that boots from off needs longer than one waking from sleep. ${range(config('wakeWaitSec'))}.`,
    default: `${WAKE_WAIT_DEFAULT_SEC} seconds.`,
  },
  'host.knockSequence': {
    label: 'Port knocking',
    summary: `The ports to knock on, in order, before every connection, for a server whose firewall (knockd and the like) keeps the SSH port shut until it sees them. Separate them with spaces. A knock opens a TCP connection and closes it at once; “:udp” after a port sends one empty UDP packet instead. Up to ${KNOCK_MAX_PORTS} ports. Behind a jump host, the jump host knocks.`,
    default: 'None: the host is dialled straight away.',
    example: '7000 8000:udp 9000',
    caution:
      'Knocks behind a jump host can only be TCP, and UDP knocks cannot go through a proxy. A sequence is no password: anyone who watches the network between you and the server can see it.',
  },
  'host.knockDelayMs': {
    label: 'Pause between knocks (ms)',
    summary: `The wait after each knock, and after the last one before connecting, so the firewall keeps up. ${range(config('knockDelayMs'))} milliseconds.`,
    default: `${KNOCK_DELAY_DEFAULT_MS} ms.`,
  },
} satisfies Record<string, FieldHelpEntry>
