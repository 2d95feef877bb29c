/*
 * Builds the help texts for the fields of the host and group editors as three exported sections:
 * basics, logging in and advanced settings. Each call to section gets a title, the place in the
 * app where the form is found, and an object that maps a field id to the wording for that field.
 * Two of the texts take their numbers from the Port and Host schemas while the module loads, so
 * they follow a change there. The advanced section writes no entries of its own and merges five
 * imported objects instead.
 */
import { Port } from '../../base.ts'
import { Host } from '../../hosts/hosts.ts'
import { maxLen, num, range } from '../limits.ts'
import { section } from '../entry.ts'
import { hostConnection, hostProtocols, hostWaking } from './host-connection.ts'
import { hostSession, hostTerminal } from './host-terminal.ts'

/**
 * The limit in the notes text is worked out from Host.shape.notes by maxLen and formatted by num,
 * so it moves with the schema. The 256 characters of the label and the 64 tags of 1 to 64
 * characters are typed into the text and have to be changed by hand when those limits change.
 * “Detect automatically” stands in the summary, the default and choices.auto of the operating
 * system entry, and the three must stay the same for a reader to recognise the option.
 */
export const hostBasics = section('Host: the basics', 'Hosts › New host, or Edit on a host', {
  'host.label': {
    label: 'Label',
    summary:
      'The name of the host in your list, and only there. It is never sent to the server and is not used to connect.',
    example: 'Production database',
    caution: 'Required, up to 256 characters.',
  },
  'host.address': {
    label: 'Address',
    summary:
      'A host name or an IPv4 or IPv6 address, and nothing else. The port and the username have their own fields, so user@host and host:2222 are refused.',
    example: 'server.example.com, 192.168.1.10 or 2001:db8::10',
  },
  'host.group': {
    label: 'Group',
    summary:
      'The group the host belongs to. The host takes every setting it does not set itself from its group, then from the groups above that one, then from Settings.',
    default: 'No group.',
    caution:
      'Moving a host to another group changes every value it inherits: port, username, key, jump hosts and the rest.',
  },
  'host.tags': {
    label: 'Tags',
    summary:
      'Free words for finding and filtering hosts, such as “prod” or “database”. A host carries at most 64 tags, each of 1 to 64 characters.',
    example: 'prod, eu-west, postgres',
    caution: 'On mobile, the × beside a tag in this form deletes that tag from every host, after asking.',
    altLabels: ['New tag'],
  },
  'host.os': {
    label: 'Operating system',
    summary:
      "Which system is shown on the host, as icon and name. With “Detect automatically” it is read when you connect, from the server's greeting and one read-only look at its os-release file, uname and login shell (the shell also decides what a snippet's built-ins may hold). That look runs on a separate channel and is never typed into your terminal. A system you pick is kept, whatever is detected.",
    default: 'Detect automatically.',
    example: 'Pick pfSense for a firewall that answers like a plain FreeBSD.',
    caution: 'This changes only what is shown, never how Velmarch connects.',
    choices: { auto: 'Detect automatically' },
  },
  'host.notes': {
    label: 'Notes',
    summary: `Anything you want to remember about the host. Notes are stored with it and are not used to connect. Up to ${num(maxLen(Host.shape.notes))} characters.`,
    caution: 'Notes sync like the rest of the host, so they are no place for a password.',
  },
})

/**
 * An identity wins as a whole: with root typed on the host and an identity whose username is
 * deploy, the login is deploy. Keep two effects apart when editing: the mobile switch in
 * host.credentials drops the values of the other choice, while host.identity describes values that
 * stay but are ignored. A password on desktop has three states, a value, emptied and inherited,
 * and emptied blocks the group's password instead of falling back to it. The port range comes from
 * Port through range, but the default 22 is plain text.
 */
export const hostSignIn = section('Host: logging in', 'The host or group editor, under the address', {
  'host.port': {
    label: 'SSH port',
    summary: `The network port the SSH server listens on, ${range(Port)}. Change it only when the server was set up on another port. Mosh and SFTP use it too; Telnet has its own port.`,
    default: '22.',
    example: '2222',
  },
  'host.credentials': {
    label: 'Credentials',
    summary:
      'How the host logs in. “Use a saved identity” takes the username, password and key from an identity in the Keychain; “Set directly” lets you type them for this host alone.',
    default: 'Set directly.',
    caution:
      'Switching drops what the other choice held: an identity removes the username, password and key typed here, and “Set directly” unlinks the identity.',
    apps: 'mobile',
  },
  'host.username': {
    label: 'Username',
    summary: 'The account to log in as on the server. Leave it empty to be asked when you connect.',
    default: 'None: you are asked when connecting.',
    example: 'root, ubuntu or deploy',
    caution: 'A saved identity chosen for the host replaces the username typed here.',
  },
  'host.password': {
    label: 'Password',
    summary:
      'Tried once when you connect, so that you are not asked. Leave it empty to be asked each time, or to log in with a key.',
    default: 'None.',
    caution:
      "It is stored in the vault and syncs with the host. In your personal vault, it stays on this device while Settings › Security › “Sync keys and identities” is off. On desktop an emptied field means “no password” and also blocks the group's; “Use the inherited value” makes it inherit again.",
  },
  'host.identity': {
    label: 'Identity',
    summary:
      'A saved login from the Keychain: a username with a password, a key or both, kept once and shared by many hosts. When you change the identity, every host that uses it follows.',
    default: 'None.',
    caution:
      'An identity applies as a whole: a username, password or key set on the same host or group is ignored while one is chosen.',
  },
  'host.key': {
    label: 'Key',
    summary:
      "The private key that logs you in instead of a password. The server must already trust its public half (Keychain › Install on host does that). Velmarch offers only this one key; on desktop, Settings › Connections & SSH can add those of your computer's SSH agent.",
    default: 'None.',
    caution: 'A key protected by a passphrase asks for it when it is used.',
  },
  'host.personalCredentials': {
    label: 'Use my personal credentials',
    summary:
      'For a host in a shared team vault: you log in with your own username, password and key, kept in your personal vault, instead of what the team saved on the host. Each teammate then uses their own account.',
    default: 'Off.',
    caution: 'With no personal credentials saved for the host, you are asked for them when you connect.',
    apps: 'desktop',
  },
})

/**
 * Spreads copy from left to right, so the fields keep the order connection, terminal, protocols,
 * session, waking. If two of these objects held the same field id, the later text would replace
 * the earlier one and TypeScript would not report it, so ids have to stay distinct across all
 * five. A new advanced field belongs in one of the imported objects and then appears here without
 * a change to this call.
 */
export const hostAdvanced = section(
  'Host: advanced',
  'The host or group editor › Advanced (desktop); the lower sections of the form (mobile)',
  { ...hostConnection, ...hostTerminal, ...hostProtocols, ...hostSession, ...hostWaking },
)
