/*
 * Supplies the help for the AI settings, for updates, logs and profiles, and for command-line
 * tokens, as three constants that each hold the result of one section call. The ids all start with
 * "settings", and no entry sets a label, so the id and the texts are all there is here to tell
 * which control is meant. A default is a sentence for the reader, such as "30 days.", and not a
 * value taken from the settings. Changing a real default therefore leaves these strings as they
 * are until they are edited too. The texts are built once, on first import.
 */
import { section } from '../entry.ts'

/**
 * Two ids look alike but describe different switches: settings.aiEnabled shows the AI actions in
 * the terminal and the snippet editor, while settings.ai.enable connects a provider, and turning
 * that one off forgets the address, model and key. The address text describes a sequence. A full
 * endpoint is first cut to its base, then /v1 is used unless the path already has a version, so a
 * path of /v1/chat/completions ends up as /v1 and not as /v1/v1. Replacing secrets does not depend
 * on the preview, so the preview text must keep the words "On or off".
 */
export const settingsAi = section('Settings: AI', 'Settings › AI', {
  'settings.aiEnabled': {
    summary:
      'Shows “Write a command” and “Explain or ask” in the terminal, and “Write with AI” in the snippet editor. They need a provider, and nothing is sent anywhere until you use one of them.',
    default: 'Off.',
  },
  'settings.ai.previewBeforeSend': {
    summary:
      "Shows what each AI request will send, and sends nothing until you press Send: your request, any selected terminal text, and the host's system and shell when they go along, together with Velmarch's fixed instructions. On or off, secrets are replaced by [REDACTED] on this device: anything that looks like a password, a key or a token, and every secret saved in your vaults.",
    default: 'On.',
    caution:
      'With this off, a request is sent as soon as you ask. A secret that is not saved in a vault and does not look like one is sent as typed.',
  },
  'settings.ai.enable': {
    summary: 'Connects the assistant to a model you choose, with your own API key or your own server. Kept per device.',
    default: 'Off.',
    caution: 'Turning it off forgets the address, the model and the saved API key.',
  },
  'settings.ai.kind': {
    summary:
      "“Anthropic” and “OpenAI” speak those companies' APIs, and “OpenAI” also fits most local and self-hosted servers. “Velmarch” uses the AI of the account server you are logged in to, and needs no key.",
    default: 'Anthropic.',
  },
  'settings.ai.baseUrl': {
    summary:
      "The address of the provider's API. The app looks under /v1, unless the path already has a version (/v1, /v1beta). A full endpoint ending in /chat/completions, /messages or /models is cut back to its base, and 0.0.0.0 is reached as 127.0.0.1.",
    default: 'https://api.anthropic.com or https://api.openai.com, by provider.',
    example: 'https://api.openai.com, or http://localhost:1234 for a local server',
    caution:
      'Plain http is accepted only for this device and private networks, and sends your key and prompts unencrypted.',
  },
  'settings.ai.model': {
    summary: 'The exact name of the model as the provider lists it. “Test connection” shows the names it offers.',
    example: 'claude-sonnet-4-5, or the name your local server lists',
  },
  'settings.ai.apiKey': {
    summary: 'The secret your provider issues to authorise and bill requests. A local server usually needs none.',
    caution:
      'The key is stored on this device only and is not synced. On desktop it is never shown again; typing a new one replaces it.',
  },
})

/**
 * Turning a switch off has a different effect in each of these texts, so they cannot be copied
 * from one another. Switching off settings.logging.vault deletes the logs already stored, here and
 * on the server. Switching off settings.sync.syncLogs only stops new ones from being sent, and
 * those on the server stay until they are deleted. For settings.team.sharePresence, the mark goes
 * at once when the setting is turned off, but within a minute after a normal disconnect. Recording
 * and syncing are separate choices: a vault can record logs that never leave the device.
 */
export const settingsOther = section(
  'Settings: Updates, Logs, Profiles',
  'Settings › Updates, Logs, Profiles (desktop)',
  {
    'settings.updater.enabled': {
      summary:
        'Lets the app ask the update feed whether a newer version exists, once a day and when you press “Check for updates”. Nothing is ever downloaded or installed; a newer version is shown with a link to its download page.',
      default: 'Off.',
      apps: 'desktop',
    },
    'settings.updater.feedUrl': {
      summary:
        'The https address of the signed update feed, published by whoever builds your copy of Velmarch. Its signature is checked against a key built into the app.',
      default: 'None.',
      example: 'https://updates.example.com/velmarch/feed.json',
      apps: 'desktop',
    },
    'settings.logging.vault': {
      summary:
        "Records what the sessions of this vault's hosts print, to read later in Logs. A host can opt out, and Mosh sessions are never recorded. For a shared vault this applies to everyone who can edit it. Logs stay on the device that recorded them unless “Sync session logs” is on.",
      caution:
        'Turning it off deletes every log stored for this vault, here and on the server. A log holds whatever appeared on screen, including secrets a command printed.',
      apps: 'desktop',
    },
    'settings.sync.syncLogs': {
      summary:
        "Off, the logs this device records stay on it. On, while you are logged in, the logs of synced vaults go to the account server, encrypted with the vault's key, and can be read on your other devices and by a team vault's members. Kept per device; logs that another device syncs arrive here either way. What was logged before stays here for a team's vault unless you choose otherwise.",
      default: 'Off.',
      caution:
        'A log holds whatever appeared on screen. Turning this off later stops new logs from being sent; those already on the server stay until you delete them.',
    },
    'settings.team.sharePresence': {
      summary:
        "While you are connected to a host in a team vault, the other members of that vault see your initials on it. Only the ids of the host and the vault are sent, through the account server, and nothing you type or see. The mark disappears within a minute after you disconnect. Personal hosts are never reported, and you see your teammates' activity either way.",
      default: 'On.',
      caution:
        'With this off, no mark is sent, and one that others already see disappears at once. The times of your connections then stay on this device, too.',
    },
    'settings.profileName': {
      summary:
        "A profile is a completely separate copy of the app's data, with its own hosts, keys, account and settings. Up to 64 characters, at most 32 profiles.",
      example: 'Work',
      apps: 'desktop',
    },
  },
)

/**
 * The scopes add permissions, except settings.cli.scope.readOnly, which takes them away from the
 * others. With sftp alone a token copies both ways; with sftp and read-only it can fetch files but
 * neither upload nor overwrite. With run and read-only it cannot run a snippet, and read-only by
 * itself allows nothing. The texts of sftp and readOnly both explain this, so they change
 * together. The folder limits copies even when the scope permits them. The backticks around
 * commands are ordinary characters, because the strings are in single quotes; in a template
 * literal they would have to be escaped.
 */
export const settingsCli = section('Settings: CLI tokens', 'Settings › CLI tokens (desktop)', {
  'settings.cli.tokenName': {
    summary:
      'What the token is for (the script, machine or job that uses it), so that you know which one to revoke later. Up to 64 characters. The name is never part of the token.',
    example: 'Backup script on the build machine',
    apps: 'desktop',
  },
  'settings.cli.scope.hosts': {
    summary:
      'Lets `velmarch-cli hosts` list your saved hosts, each with its name, address and id. No username, password, key or note is given out.',
    apps: 'desktop',
  },
  'settings.cli.scope.connect': {
    summary:
      'Lets `velmarch-cli connect <host>` open a terminal to a saved host, as if you had double-clicked it. It opens in the app in front of you; the command can neither type into it nor read it.',
    apps: 'desktop',
  },
  'settings.cli.scope.run': {
    summary:
      'Lets `velmarch-cli run <snippet> --hosts …` run a saved snippet on the named hosts and print what each printed. The run shows in the app as well. Only saved snippets run, never a note or a command the script makes up.',
    caution:
      'Whoever has the token can run any saved snippet on any of your hosts. A value that the script fills in is only a word, unless the snippet writes it into a file and then runs that. Give the token only to a script you trust, for as long as it needs it.',
    apps: 'desktop',
  },
  'settings.cli.scope.sftp': {
    summary:
      'Lets `velmarch-cli cp` copy one file over SFTP from a host into a folder on this computer or, unless the token is read-only, the other way. A file that is already there is left alone unless the command says `--overwrite`.',
    caution:
      'With `--overwrite`, a copy to a host can replace files there. Tick Read-only as well if the script only fetches files.',
    apps: 'desktop',
  },
  'settings.cli.scope.readOnly': {
    summary:
      'Limits the other scopes to listing hosts and copying files from a host. The token can then never open a terminal, run a snippet, copy to a host or replace a file on this computer (`--overwrite`), whatever else is ticked. Alone it allows nothing.',
    apps: 'desktop',
  },
  'settings.cli.folder': {
    summary:
      "The one folder on this computer that the token's downloads go to and its uploads come from, set when the token is made. No path with “..”, no symbolic link and no hidden name is allowed, so a token can never write your authorized_keys, a shell start-up file or an autostart entry, nor upload a private key. The folder is made 0700. It must be new, empty or another token's; never your home folder, one above it, or one that programs read from (~/.config, ~/Library, %APPDATA%).",
    default: 'Velmarch in your Downloads folder.',
    apps: 'desktop',
  },
  'settings.cli.expiry': {
    summary:
      'When the token stops working. Every token expires, after a year at the latest; its commands are then refused, and you create a new one. You can revoke it at any time before that.',
    default: '30 days.',
    apps: 'desktop',
  },
})
