/*
 * Holds the help texts for what is done from the Hosts screen, from connecting once and changing
 * many hosts together to importing devices, copying files, exporting an inventory and searching
 * tmux. Each exported section pairs a title and a place in the app with an object keyed by field
 * id. The part of an id before the dot names the dialog or action, so one section can serve
 * several dialogs. The texts are fixed strings with no values taken from schemas, so limits and
 * defaults quoted in them must be kept in step by hand. Entries that apply to one app carry an
 * apps value; those without it are worded for both.
 */
import { section } from '../entry.ts'

/**
 * The bulk entries start from “Leave as is”, so an untouched field changes no host. Tags work in
 * three steps: if 3 of 5 selected hosts have prod, the first click adds it to the other 2, the
 * second removes it from the 3, and the third leaves things as they were. If all 5 have it, the
 * first click removes it. “Inherit from the group” and “None” differ: the first lets a group's
 * identity or key apply, the second means none at all. The port range 1 to 65535 is typed here,
 * unlike in the host editor.
 */
export const hostDialogs = section('Hosts: quick connect, moving and tags', 'The Hosts screen', {
  'quickConnect.target': {
    label: 'Quick connect',
    summary:
      'Connects once without saving a host. Type an address, with user@ in front and :port behind if you need them, or paste an ssh://, sftp:// or telnet:// link or an ssh command. Of a command only the user (-l), the port (-p), the jump hosts (-J) and the key file (-i) are used; you are told what was dropped, such as other options, a remote command or a password in a link. Nothing you paste is run. As for ssh, a name can be that of a saved host or of one in ~/.ssh/config, and the keys in ~/.ssh and in your SSH agent are tried.',
    default: 'Port 22; you are asked for the username when it is left out.',
    example: 'deploy@server.example.com:2222, or ssh -p 2222 -J bastion deploy@10.0.0.5',
  },
  'hostSave.label': {
    label: 'Label',
    summary:
      'The name this quick connection gets in your host list. Address, port, username, jump hosts and key file come from the connection; a password you typed is saved only if you also chose that at the password prompt. Afterwards you edit the host like any other.',
    apps: 'desktop',
  },
  'hostMove.group': {
    label: 'Group',
    summary:
      'The group the hosts move into; they start inheriting its settings. Hosts from different vaults can only go to the top level of their own vault.',
    default: 'No group (top level).',
    apps: 'desktop',
  },
  'hostBulk.tags': {
    label: 'Tags',
    summary:
      'Click a tag to add it to every selected host, or to remove it if they all have it. A second click does the opposite, and a third leaves it as it is. Each tag shows which hosts have it now.',
    default: 'Every tag left as it is.',
  },
  'hostBulk.identity': {
    label: 'Identity',
    summary:
      "The identity every selected host logs in with. “Inherit from the group” removes each host's own identity, so that it inherits from its group; “None” means no identity. A host's own username, password and key are kept: they are unused while an identity is chosen, and used again once it is removed.",
    default: 'Leave as is.',
  },
  'hostBulk.key': {
    label: 'Key',
    summary:
      "The key every selected host logs in with. “Inherit from the group” removes each host's own key, so that it inherits from its group; “None” means no key.",
    default: 'Leave as is.',
    caution: 'A host refuses a key that it does not know yet. Install it there first, from the Keychain.',
  },
  'hostBulk.port': {
    label: 'SSH port',
    summary:
      "A number from 1 to 65535, or “Inherit from the group” to remove each host's own port, so that it inherits from its group (22 by default).",
    default: 'Leave as is.',
    caution:
      "A port forward approved on this device asks again after its host's port changes, and your teammates see the change before they connect to a shared host.",
  },
  'hostBulk.group': {
    label: 'Group',
    summary:
      "The group every selected host goes into, or the top level of their vault. They start inheriting that group's settings.",
    default: 'Leave as is.',
  },
  'hostTransfer.vault': {
    label: 'Target vault',
    summary:
      'The vault to move or copy the selection into. A vault is a separately encrypted collection: your personal one, or one shared with a team.',
    caution: 'Everyone with access to the target vault can see and use what you put there.',
    apps: 'desktop',
  },
  'hostTransfer.group': {
    label: 'Target group',
    summary: 'The group of the target vault that the items go into.',
    default: 'No group.',
    apps: 'desktop',
  },
  'hostTransfer.linkMode': {
    label: 'Shared credentials',
    summary:
      'What happens to the identity and key that a copied host logs in with. “Copy links” copies them into the target vault too. “Keep personal credentials”, from your personal vault to a team vault, leaves them out of the copy and keeps them as your own credentials for that host.',
    default: 'Copy links.',
    caution: 'With “Copy links”, everyone who can open the target vault gets the copied key and password.',
    apps: 'desktop',
  },
  'tag.name': {
    label: 'Tag name',
    summary:
      'Renames the tag everywhere it is used, 1 to 64 characters. Two tags of one vault cannot have the same name, whatever the capitals.',
  },
  'hostFilter.match': {
    label: 'Match',
    summary:
      'With several tags picked, “Any” shows the hosts that have at least one of them, and “All” only those that have every one.',
    default: 'Any.',
  },
})

/**
 * The source decides which other fields matter. The local app needs no key or control server,
 * while the API source needs a key, and the control server field then decides whose key it is:
 * empty means a Tailscale token, an address means a Headscale key and no tailnet name. Headscale
 * reports no MagicDNS name, so its devices get their Tailscale address even though the default for
 * “Connect by” is the MagicDNS name. The control server address is kept for the next import but
 * the API key is not, and the two texts must keep saying so.
 */
export const tailscaleImport = section('Hosts: import from Tailscale', 'Hosts › Add › Import › Tailscale', {
  'tailscale.source': {
    label: 'Read devices from',
    summary:
      "“This computer's Tailscale” asks the Tailscale app running here (tailscale status --json), needs no key and lists the devices this computer can see. “Tailscale API” is for a computer without that app, and needs an API key.",
    default: "This computer's Tailscale.",
    apps: 'desktop',
  },
  'tailscale.controlUrl': {
    label: 'Control server',
    summary:
      "Leave it empty to read the devices from Tailscale. For a tailnet run by Headscale, enter that server's address (its server_url): the import then reads its node list (/api/v1/node) with a Headscale API key and needs no tailnet name. The address is kept on this device for the next import. “This computer's Tailscale” needs none of this.",
    example: 'https://headscale.example.com',
    caution:
      "Your API key goes to this server, so the address must be https:// (http:// only to this computer), with no username or password in it. Headscale does not tell a node's system, MagicDNS name or Tailscale SSH, so its devices are added by their Tailscale address.",
    apps: 'desktop',
  },
  'tailscale.tailnet': {
    label: 'Tailnet',
    summary:
      'The name of your tailnet as the Tailscale admin console shows it under Settings › General, often your email domain. A single dash (-) means the tailnet of the key.',
    example: 'example.com',
    apps: 'desktop',
  },
  'tailscale.apiKey': {
    label: 'API key',
    summary:
      'An API access token from the Tailscale admin console (Settings › Keys), which begins with tskey-api-. With a control server, a Headscale API key (headscale apikeys create). It is sent once, to read the device list, and is saved nowhere.',
    caution:
      'Anyone who holds the key can manage the tailnet until it expires. Give it a short expiry and revoke it after the import.',
    apps: 'desktop',
  },
  'tailscale.address': {
    label: 'Connect by',
    summary:
      'The address each new host gets: its MagicDNS name, which keeps working when the device gets a new Tailscale address, or its Tailscale IPv4 address (100.x.y.z), which works without MagicDNS.',
    default: 'MagicDNS name.',
    apps: 'desktop',
  },
  'tailscale.ssh': {
    label: 'Mark as Tailscale SSH',
    summary:
      'For devices that run Tailscale SSH: the new hosts get the “Tailscale SSH” tag and no password or key. Tailscale checks who you are on the tailnet, and the login uses your username on this computer.',
    default: 'On when every chosen device runs Tailscale SSH.',
    apps: 'desktop',
  },
})

/**
 * Relative folders start at the home folder of the login user, so bin and ~/bin mean the same
 * place, while /etc/myapp is taken as it stands. The conflict choice is applied host by host: with
 * “Skip”, one host can be marked Skipped while the others get the file. fleet.tagRule speaks of
 * “the action” and not of a push, so its wording also fits the pull dialog, which offers a tag
 * rule too. If the rule picks A and B and C is tagged later, a new start includes C, but trying
 * again from the results stays with A and B.
 */
export const pushFile = section('Hosts: push a file', 'Hosts › select hosts › Push a file…', {
  'push.file': {
    label: 'File',
    summary: 'The file on this computer that is copied to every chosen host, where it keeps its name.',
    apps: 'desktop',
  },
  'push.remoteDir': {
    label: 'Folder on the hosts',
    summary:
      'The folder the file goes into; it must exist. ~ is the home folder of the login user, and a path that does not start with / is taken from there.',
    default: '~ (the home folder).',
    example: '~/bin, /etc/myapp',
    apps: 'desktop',
  },
  'push.conflict': {
    label: 'If the file is already there',
    summary:
      '“Replace” writes over a file of that name in the folder. “Skip” leaves it as it is and marks that host Skipped.',
    default: 'Replace.',
    caution: '“Replace” overwrites the file on every host that has it, without asking.',
    apps: 'desktop',
  },
  'push.hosts': {
    label: 'Hosts',
    summary:
      'The hosts you tick, or (By tag rule) those that carry the chosen tags when the push starts. Four hosts are copied to at a time. Each connects as it would for SFTP, and asks what it would ask there.',
    apps: 'desktop',
  },
  'fleet.tagRule': {
    label: 'Tag rule',
    summary:
      'Picks the hosts with any of the ticked tags, or with all of them. The rule is read each time you start the action, so a host tagged since is in it and one untagged since is not. Trying again from the results keeps the hosts. The line under the field says which hosts the rule picks now.',
    default: 'Any of the tags.',
    apps: 'desktop',
  },
})

/**
 * A folder per host inside the zip keeps equal file names apart: fetching /etc/os-release from
 * web1 and web2 gives two copies, one under each host's name. The size limit is checked for each
 * host, so one file over 50 MB leaves out that host and not the whole pull. Three hosts are
 * fetched from at a time against four for a push, so the two texts cannot share that sentence. The
 * zip waits until the last host is done, and a retry of failed hosts writes it again.
 */
export const pullFile = section('Hosts: pull a file', 'Hosts › ⋯ › Pull a file…', {
  'pull.remotePath': {
    label: 'File on the hosts',
    summary:
      'The file to fetch from each host. ~ is the home folder of the login user, and a path that does not start with / is taken from there. Only plain files are fetched. Each copy goes into the zip in a folder named after its host.',
    example: '/etc/os-release, ~/.bashrc',
    apps: 'desktop',
  },
  'pull.cap': {
    label: 'Largest file to fetch',
    summary:
      'A host whose file is larger than this is left out and marked Too large. Three hosts are fetched from at a time.',
    default: '50 MB.',
    apps: 'desktop',
  },
  'pull.hosts': {
    label: 'Hosts',
    summary:
      'The hosts you tick, or (By tag rule) those that carry the chosen tags when the pull starts. Each connects as it would for SFTP. The zip is written once every host is done, and again when you retry those that failed.',
    apps: 'desktop',
  },
})

/**
 * An empty column means that no connection has supplied the value yet, not that the check failed,
 * since the export itself connects to nothing and uses what earlier connections found. Hosts are
 * left out both when a team policy blocks the export and when that policy cannot be read, so an
 * unknown policy counts as a refusal. Keep the count of hosts left out in the text, because the
 * CSV alone does not show that it is incomplete.
 */
export const inventory = section('Hosts: inventory', 'Hosts › ⋯ › Inventory', {
  'inventory.export': {
    label: 'Export CSV',
    summary:
      'Saves the inventory as a CSV file: host, address, operating system, version, architecture and when this device last connected (UTC). The values come from the system check that each connection makes, so a host that was never connected to has empty columns. The file is not encrypted: the hosts of a team whose policy blocks such exports, or cannot be read right now, are left out, and the dialog says how many.',
    apps: 'desktop',
  },
})

/**
 * The search covers at most 64 panes of 200 lines, or 12,800 lines, so a word further back in the
 * scrollback is not found. The name entry serves sessions, windows and pane titles, which follow
 * different rules. A session name may not hold : or . because tmux uses both to separate session,
 * window and pane in a target. So web.1 is refused for a session but allowed for a window, and
 * “web 1” works with “Start” but not with “Start and attach”, which types the name into a
 * terminal.
 */
export const tmuxPicker = section('Hosts: tmux sessions', 'Hosts › a host › tmux sessions…', {
  'tmux.search': {
    label: 'Search the panes',
    summary:
      'Finds a word in the panes of every tmux session on the host: in the last 200 lines of up to 64 panes, ignoring capitals. The text is read over a separate channel, with nothing typed into a terminal, and searched on this computer. A hit names its session, window and pane and offers Attach.',
    apps: 'desktop',
  },
  'tmux.name': {
    label: 'Name',
    summary:
      'The name of a tmux session or window, or the title of a pane, up to 128 characters. Spaces, quotes and # are kept as typed. Line breaks, tabs and other control characters are refused, and so are : and . in a session name. “Start” makes the session and leaves it running. “Start and attach” also opens it in a new tab by typing its name, which may then hold only letters, digits, - and _.',
    apps: 'desktop',
  },
})
