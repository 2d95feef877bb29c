/*
 * Turns errors into sentences that people can read, and creates errors that carry such a sentence.
 * A text is chosen by code and variant and filled from the error's details, while connection
 * errors take theirs from a table of their own. `errorWithText` takes a key apart into code and
 * variant, and `knownText` joins them again, so both must agree on the form of a key. If no text
 * fits, or a value for it is missing, `errorText` falls back on the error's own message. A cause
 * is followed by recursion: it is told in place of the error, or becomes the `reason` within its
 * text.
 */
import { faultOf, faultText } from './connect/connect-fault.ts'
import { CONNECT_TEXT, type ConnectTextKey } from './connect/connect-text.ts'
import { messageOf, VelmarchError } from './errors.ts'
import { interpolate } from './i18n/messages.ts'
import { shownName } from './text/shown-name.ts'

/**
 * The English texts of errors, by code and variant. Their placeholders are filled from the error's details. Errors of a
 * connection have theirs in `CONNECT_TEXT`.
 */
export const ERROR_TEXT = {
  ACCOUNT_DELETED: 'The account was deleted',
  AI_BAD_RESPONSE_long: "The AI provider's answer was too long and was discarded.",
  AI_BAD_RESPONSE_other:
    'Something answered at {{url}}, but not like this kind of AI provider. Check the base URL and the provider type.',
  AI_DISABLED: 'AI is turned off in Settings.',
  AI_DISABLED_team: '{{team}} does not allow AI to be used with its data.',
  AI_EMPTY_RESPONSE: 'The model returned an empty answer. Try again.',
  AI_NOT_CONFIGURED: 'AI is not set up completely. Check the provider in Settings › AI.',
  AI_NOT_CONFIGURED_credentials:
    "The AI provider's address contains a username or password. Remove it in Settings › AI.",
  AI_NOT_CONFIGURED_insecure:
    "The AI provider's address must begin with https:// unless it is on this computer or a private network.",
  AI_NOT_CONFIGURED_invalid: "The AI provider's address is not valid. Correct it in Settings › AI.",
  AI_NOT_CONFIGURED_model: 'No model has been chosen yet. Choose one in Settings › AI.',
  AI_NOT_CONFIGURED_offered: 'This server does not offer AI',
  AI_NOT_CONFIGURED_server:
    'The AI provider is your Velmarch server, but you are not logged in to it. Log in, or choose another provider in Settings › AI.',
  AI_NOT_CONFIGURED_team: '{{team}} has not approved this AI provider for its data.',
  AI_NOT_CONFIGURED_url: 'The AI provider has no address yet. Enter it in Settings › AI.',
  AI_PREVIEW_REQUIRED: 'Nothing was sent: this request was not redacted and previewed first. Try again.',
  AI_PREVIEW_STALE:
    'What would be sent changed after the preview (a saved secret changed). Nothing was sent: look at the preview again.',
  AI_REDIRECTED:
    '{{asked}} redirects to {{target}}. Redirects are not followed, because they would pass your API key on. If that address is right, enter it in Settings › AI.',
  AI_REDIRECTED_elsewhere: 'The answer came from another address ({{host}}) and was discarded.',
  AI_REQUEST_FAILED: 'The AI provider refused the request (HTTP {{status}}).',
  AI_REQUEST_FAILED_said: 'The AI provider refused the request (HTTP {{status}}): {{said}}',
  AI_REQUEST_FAILED_silent: 'The AI did not answer. Try again later.',
  AI_TIMEOUT: 'The AI provider did not answer within {{seconds}} seconds.',
  AI_TRUNCATED: 'The answer was cut off before the model finished, so it is incomplete. Ask for something shorter.',
  AI_UNREACHABLE_at: 'Could not reach {{url}}: {{reason}}',
  AI_UNREACHABLE_loopback:
    'Could not reach {{url}}: nothing on this computer accepted the connection. Check that the model server is running, and on which port.',
  AI_UNREACHABLE_wsl:
    'Could not reach {{url}}: Velmarch runs inside WSL, where localhost reaches a server on Windows only with mirrored networking.',
  APP_TOO_OLD: 'This team requires a newer version of Velmarch. Update the app, then try again.',
  BAD_PASSPHRASE: 'Wrong passphrase',
  BUSY: 'This is still running. Wait until it has finished.',
  CANCELLED: 'Cancelled',
  CHAIN_CYCLE: 'A host cannot be its own jump host, and no jump host can be used twice.',
  CHAIN_MISSING: 'A jump host is missing. Choose the jump hosts again.',
  CLOCK_AHEAD: "This computer's clock is more than a day ahead. Check it, then try again.",
  CLOSED: 'Velmarch is shutting down',
  CLOUD_API_ERROR: 'AWS did not return its instances: {{message}}',
  COMMAND_LOST: 'The connection was lost while the command was running. The command may have carried on.',
  COMMAND_NOT_BEGUN: 'The host did not run the script. Its startup files may have ended the shell before that.',
  COMMAND_SIGNAL: 'The command was ended by signal {{signal}}.',
  COMMAND_STOPPED: 'Stopped before it finished',
  COMMAND_STOPPED_PARTLY: 'Only part of the command could be stopped. The rest ran to the end.',
  CONFLICT_address: 'An account with this email address already exists',
  CONFLICT_folderSync: 'Folder sync is already on',
  CONFLICT_folderVault: 'This folder holds a vault this device has from an account',
  CONFLICT_formerMember:
    'They have left the team, but the signed member list still gives them access. Ask the owner to choose “Remove from the list” under Teams first',
  CONFLICT_handle: 'This handle is taken, or was used before',
  CONFLICT_keysChanged: 'The keys of the personal vaults have changed. Try again.',
  CONFLICT_member: 'They are already in the team',
  CONFLICT_move: 'These items have changed since they were moved. Move them back instead.',
  CONFLICT_organization: 'Another team already uses this SSO organization name',
  CONFLICT_otherTeam: 'They are also in another team, so their account stays',
  CONFLICT_ownsTeams: 'First hand over or delete the teams that this account owns',
  CONFLICT_passkey: 'This passkey has already been added',
  CONFLICT_proposal: 'This proposal is no longer open',
  CONFLICT_twoFactor: 'Two-factor authentication is already on',
  CONFLICT_undo: 'This has changed since, so it cannot be undone.',
  CROSS_VAULT_REF: 'This item refers to something in another vault.',
  CRYPTO_BAD_INVITE: 'Invalid share link',
  CRYPTO_BAD_VERSION: 'Velmarch cannot read this: it is damaged, or was made by another program or a newer version',
  DEVICE_REVOKED: 'This device was removed from the account',
  EACCES: 'This computer does not allow access to {{path}}',
  EEXIST: '{{path}} already exists',
  EISDIR: '{{path}} is a folder',
  ENOENT: '{{path}} was not found',
  ENOSPC: 'No space left on the disk',
  EROFS: '{{path}} is on a read-only disk',
  FILE_CHANGED: '{{path}} has changed since the copy began. Copy it again.',
  FILE_CHANGED_onHost: '{{path}} has changed on the host',
  FILE_TOO_LARGE_edit: 'Files over {{mib}} MiB cannot be edited in place',
  FOLDER_SYNC_EXISTS: 'This folder already has folder sync: join it',
  FOLDER_SYNC_SIGNED_IN: 'Folder sync is for a device without an account',
  FORBIDDEN_invitation: 'This invitation is for another email address, has been used, or has expired',
  FORBIDDEN_inviteOnly: 'You can join this server only with the link from an invitation sent to your email address',
  FORBIDDEN_listLost:
    "The server doesn't have your team's latest member list yet. Try again once someone in the team is online.",
  FORBIDDEN_ownAccount: 'Their account was not created through an invitation to this team, so it belongs to them alone',
  FORBIDDEN_privateKeys: 'You have view access to this vault, so its private keys cannot be exported',
  FORBIDDEN_proxyCommand:
    '{{host}} is reached through a ProxyCommand in ~/.ssh/config, which only that file can hold. A copy would connect to another machine.',
  FORBIDDEN_rights: 'You do not have permission to do this',
  FORBIDDEN_teamOwner: "Only the team's owner can do this",
  FWD_BIND_DENIED_EACCES: 'This device does not let Velmarch listen on port {{port}}. Choose one above 1023.',
  FWD_BIND_DENIED_EADDRNOTAVAIL: '{{host}} is not an address of this device, so it cannot listen there.',
  FWD_BIND_IN_USE: 'Port {{port}} is already in use',
  FWD_NEEDS_APPROVAL: 'Approve this port forwarding rule on this device before it starts.',
  FWD_REMOTE_REFUSED: 'The server refused to listen on {{host}}:{{port}}',
  FWD_RULE_CHANGED: 'This port forwarding rule changed after it was shown. Review it again.',
  GROUP_CYCLE: 'A group cannot be moved into itself or one of its subgroups.',
  HOSTKEY_REJECTED_caRoot: "The CA's root does not have this fingerprint",
  HOST_NAME_AMBIGUOUS:
    'Several saved hosts are called “{{name}}” and connect to different machines. Choose one from the host list.',
  HOST_NAME_IN_CONFIG:
    '“{{name}}” is a saved host, but your ssh config uses this name for another machine. Choose the host from the list, or type the address.',
  IMPORT_binary: 'This is not a text file; nothing was imported',
  IMPORT_chainLength: 'Host “{{host}}” ProxyJump chain longer than {{max}} hops; truncated',
  IMPORT_columns: 'Columns that are not imported: {{names}}',
  IMPORT_csvColumns: 'No column contains addresses. Go back and enter the heading of the one that does.',
  IMPORT_csvCutOff: 'The file ends inside a quoted cell; this row was not imported',
  IMPORT_csvRow: 'A row needs a label and an address; skipped',
  IMPORT_cutOff: 'The file is cut off; hosts may be missing',
  IMPORT_duplicate: 'Duplicate Host “{{host}}”; the blocks are merged and the first value of each setting is kept',
  IMPORT_empty: 'No hosts in this format were found',
  IMPORT_entry: '“{{name}}” has an unknown format; skipped',
  IMPORT_field: 'Invalid {{field}} for “{{name}}” (ignored)',
  IMPORT_ignored: '{{name}} is ignored (not imported)',
  IMPORT_include: 'Include “{{pattern}}” matched no files',
  IMPORT_includeDepth: 'Include recursion exceeds depth {{depth}}; skipped',
  IMPORT_included: 'Host “{{host}}” is imported, although its file is included only for other hosts',
  IMPORT_invalid: '“{{name}}” not imported: invalid value for {{field}}',
  IMPORT_json: 'Invalid JSON: {{reason}}',
  IMPORT_jsonEntry: 'Skipped a JSON entry without an address',
  IMPORT_keyFile: 'IdentityFile “{{path}}” for host “{{host}}” could not be read',
  IMPORT_keyFileOf:
    'Key file “{{path}}” for “{{name}}” could not be read. Put it next to the imported file, then preview again.',
  IMPORT_keyFiles: 'Host “{{host}}” has multiple IdentityFile directives; only the first is imported',
  IMPORT_keyNotChosen: 'not selected',
  IMPORT_keyPassphrase: 'The key {{path}} needs its passphrase. Import it in the Keychain.',
  IMPORT_keyRefused: 'Key file not imported: {{reason}}',
  IMPORT_knownHosts: 'Malformed known_hosts line',
  IMPORT_linked: 'Host “{{host}}” was not replaced: it is linked to ~/.ssh/config',
  IMPORT_lostHop: 'A jump host of “{{host}}” was not imported',
  IMPORT_lostWay:
    '{{host}} is reached through “{{way}}”, which cannot be imported. It cannot connect until you choose its jump hosts or proxy.',
  IMPORT_match: '1 Match block is not supported and ignored; hosts may be missing settings from it',
  IMPORT_matches: '{{blocks}} Match blocks are not supported and ignored; hosts may be missing settings from them',
  IMPORT_maxGroups: 'Only {{levels}} levels and {{max}} groups are imported',
  IMPORT_maxHosts: 'Import truncated at {{max}} hosts',
  IMPORT_maxKeys: 'Import truncated at {{max}} host keys',
  IMPORT_maxRules: 'Import truncated at {{max}} forwarding rules',
  IMPORT_maxWarnings: 'Only the first {{max}} warnings are listed',
  IMPORT_noHost: 'Session “{{name}}” has no host; skipped',
  IMPORT_noSessions: 'SecureCRT XML export has no Sessions key; nothing imported',
  IMPORT_notWritten: '“{{name}}” not imported: {{reason}}',
  IMPORT_outside: 'Not read: {{path}} is outside your home folder',
  IMPORT_patternForward:
    '{{name}} “{{value}}” is added only to hosts that its block names, not to others that match a pattern',
  IMPORT_port: 'Invalid port “{{port}}” for host “{{host}}”; defaulting to {{usual}}',
  IMPORT_protocol: 'Session “{{name}}” uses {{protocol}}, not SSH; imported using SSH defaults',
  IMPORT_publicKey: 'Invalid public key for {{host}}',
  IMPORT_savedPassword: 'Session “{{name}}” has a saved password; it is encrypted by SecureCRT and was not imported',
  IMPORT_serial: 'Session “{{name}}” is a serial line, not a host; skipped',
  IMPORT_sessionCutOff: 'Session “{{name}}” is cut off; skipped',
  IMPORT_settings: 'Settings that are not imported: {{names}}',
  IMPORT_unknownProtocol: 'Unknown protocol “{{protocol}}” for host “{{host}}” (ignored)',
  IMPORT_unread: 'Not read: {{path}} is a network or device path, which an import never opens',
  IMPORT_unsupported: '{{name}} “{{value}}” is not supported; ignored',
  IMPORT_wildcards:
    'Host pattern “{{pattern}}” contains wildcards; it is not imported as a host, its settings are applied to the hosts it matches',
  INTERNAL_mail: 'The mail could not be sent. Try again later.',
  INVALID_CREDENTIALS_login: 'Wrong email address or password',
  INVALID_CREDENTIALS_newServer:
    'Wrong password, or this server has no account with this email address yet. If the server is new, create the account again: what is on this device will then sync with it.',
  INVALID_CREDENTIALS_otherAccount: 'This address belongs to another account',
  INVALID_CREDENTIALS_recoveryKey: 'Wrong recovery key',
  KEY_UNSUPPORTED: 'This key cannot be used: {{message}}',
  LIMIT_profiles: 'At most {{max}} profiles',
  LOCAL_ONLY: 'There is no account on this device',
  LOCKED: 'Velmarch is locked',
  LOCKED_account: 'Enter your account password first',
  MEMBER_KEY_CHANGED: 'Their safety number has changed. Compare it again before you continue.',
  MEMBER_NOT_VERIFIED: 'Verify their safety number first: a role that signs changes goes only to verified people.',
  NETWORK_cut:
    'The connection to {{host}} was lost before it answered. It may already have done what you asked: try again.',
  NETWORK_dns: 'There is no server called {{host}}, or this computer is offline.',
  NETWORK_expired: 'The certificate of {{host}} has expired.',
  NETWORK_file: '{{url}} could not be read. Check the address.',
  NETWORK_noHttps: '{{host}} does not offer a secure connection (https).',
  NETWORK_otherName: 'The certificate of {{host}} is for another name.',
  NETWORK_unanswered: 'No Velmarch server answers at {{origin}}.',
  NETWORK_unavailable: 'The server at {{host}} is not available right now (HTTP {{status}}).',
  NETWORK_untrusted: 'This computer does not trust the certificate of {{host}}.',
  NOT_A_FILE: '{{path}} is not a file on this host',
  NOT_CONNECTED_asRoot: 'This transfer used files opened as administrator. Open them as administrator and try again.',
  NOT_CONNECTED_closed: 'The host this transfer used is not connected. Open its files (SFTP) and try again.',
  NOT_CONNECTED_elsewhere:
    'The host now connects to a different machine or account than this transfer did. Start a new copy.',
  NOT_CONNECTED_files: "This host's files are no longer open. Open them (SFTP) and try again.",
  NOT_CONNECTED_notOpen:
    'No files are open on the machine that this one came from. Open them (SFTP), and you will be asked again.',
  NOT_CONNECTED_session: 'The session is not connected',
  NOT_FOUND_forwardHost:
    'The host of the port forwarding rule “{{rule}}” is missing from its vault. Choose another host.',
  NOT_FOUND_invite: 'This invitation is for another account, has been used, or has expired',
  NOT_FOUND_noFolderSync: 'This folder has no folder sync to join',
  NOT_FOUND_putty: 'No saved PuTTY sessions were found for this Windows account',
  NOT_FOUND_record: 'This item no longer exists.',
  NOT_FOUND_session: 'This session is closed.',
  NOT_FOUND_snapshot: 'That snapshot is no longer there',
  NOT_FOUND_terminal: 'That terminal is not connected',
  NOT_FOUND_undo: 'This can no longer be undone.',
  NOT_SIGNED_IN: 'You are not logged in to an account',
  NOT_SIGNED_IN_share: 'Log in to a Velmarch server to share sessions',
  OPEN_FAILED: 'No program on this computer could open it: {{reason}}',
  PASSKEY_INVALID: 'The passkey was not accepted',
  PASSKEY_TIMEOUT: 'The passkey request was not completed in time',
  PASSWORD_TOO_SHORT: 'Use at least {{minLength}} characters.',
  PERMISSION_DENIED_pin: 'Current PIN is incorrect',
  PERMISSION_DENIED_viewOnly: 'The vault “{{vault}}” is view-only.',
  POLICY_LOCKED_appLock: 'A team policy requires the app lock.',
  POLICY_LOCKED_ca: "A team policy keeps this team's certificate authority to the team's own keys",
  POLICY_LOCKED_copyOut: '{{team}} keeps its items in the team',
  POLICY_LOCKED_inTeam: "A team policy keeps this team's items in the team",
  POLICY_LOCKED_keysOnly: '{{team}} logs in to its hosts with keys only',
  POLICY_LOCKED_localShell: 'A team policy turns off local terminals on this device.',
  POLICY_LOCKED_loopback: 'A team policy lets this forward listen on this computer only (127.0.0.1)',
  POLICY_LOCKED_plaintext: '{{team}} blocks exports without encryption',
  POLICY_LOCKED_privateKeys: '{{team}} keeps its private keys in the team',
  POLICY_LOCKED_setting: "A team policy manages this setting, so it can't be changed here.",
  POLICY_LOCKED_share: 'A team policy turns sharing off for this host',
  POLICY_LOCKED_shareHours: 'A team policy limits a share to {{hours}} h',
  POLICY_LOCKED_team: "A team's policy does not allow this.",
  POLICY_UNAVAILABLE:
    "This team's policy can't be read on this device right now, so this is refused. Log in and sync, then try again.",
  PREVIEW_NOT_FOUND: 'This preview has expired. Choose the file again.',
  PROFILE_UNAVAILABLE: 'Velmarch could not open its data',
  RATE_LIMITED: 'Too many attempts. Try again later.',
  RATE_LIMITED_proposals: 'The owner has to answer your other proposals first',
  REPORT_TOO_LARGE: 'This report is too large for a PDF. Export it as CSV instead.',
  RESTORE_foreign: 'Items of team vaults not on this device were not restored (they stay in their team): {{count}}',
  RESTORE_refused: '{{name}} not restored: {{reason}}',
  RESTORE_unreadable: '{{name}} not restored: it cannot be read',
  SFTP_EXISTS: 'This name already exists: {{path}}',
  SFTP_EXISTS_folder: 'A file cannot replace a folder: {{path}}',
  SFTP_EXISTS_link: 'A link to a file cannot replace the file itself: {{path}}',
  SFTP_FAILURE_EDQUOT: 'Your disk quota is used up: {{path}}',
  SFTP_FAILURE_ENAMETOOLONG: 'The name is too long: {{path}}',
  SFTP_FAILURE_ENOSPC: 'No space left on the disk: {{path}}',
  SFTP_FAILURE_EROFS: 'The file system is read-only: {{path}}',
  SFTP_NOT_EMPTY: 'The folder is not empty: {{path}}',
  SFTP_NO_SUCH_FILE: 'No such file or folder: {{path}}',
  SFTP_PERMISSION_DENIED: 'Permission denied: {{path}}',
  SFTP_UNAVAILABLE_none: 'This host gives no access to its files',
  SHARE_CONNECT_FAILED_ended:
    'This shared session has ended or expired, or is on a different server than your account.',
  SNAPSHOT_FAILED: 'The snapshot could not be written: {{reason}}',
  SNAPSHOT_UNREADABLE: "This profile's key does not open this snapshot: it is from an earlier profile, or damaged.",
  SNIPPET_VAR_MISSING: 'Missing snippet variables: {{names}}',
  SQLITE_FULL: 'No space left on the disk',
  SSH_CONFIG_gone: 'No Host block names {{alias}}',
  SSH_CONFIG_lostLink: '{{path}} is a link to a file that does not exist',
  SSH_CONFIG_notText: '{{path}} is not UTF-8 text, and writing it would damage it',
  SSH_CONFIG_renamed:
    '{{alias}} would connect differently, since other lines depend on the name. Rename it in ~/.ssh/config.',
  SSH_CONFIG_taken: 'A Host block already names {{alias}}',
  SSH_CONFIG_value: '“{{value}}” cannot be written to ~/.ssh/config',
  SSO_PROVIDER_ERROR: 'The identity provider did not complete the sign-in',
  SSO_TIMEOUT: 'Single sign-on was not completed in time',
  STEP_UP_REQUIRED: "This change needs you to confirm it's you.",
  SYNC_ERROR_elsewhere: '{{origin}} redirects to {{target}}. If that is your server, enter its address.',
  SYNC_ERROR_noServer: 'There is no Velmarch server at {{origin}}.',
  SYNC_ERROR_versions: 'This version of Velmarch cannot read the answer from the server at {{host}}. Update both.',
  TAG_DUPLICATE: 'A tag with this name already exists.',
  TAILSCALE_AUTH_FAILED: '{{server}} did not accept the API key',
  TAILSCALE_NOT_FOUND: 'The Tailscale client is not installed on this computer',
  TAILSCALE_UNREACHABLE: '{{server}} could not be reached: {{reason}}',
  TEAM_2FA_REQUIRED:
    'This team requires two-factor authentication. Turn it on in Account & Sync › Security and account, then try again.',
  TEAM_APP_UPDATE_REQUIRED: 'Update Velmarch on this device to change the team.',
  TEAM_CHANGE_NOT_ALLOWED: "The team's rules don't let you make this change.",
  TEAM_CHANGE_NOT_ALLOWED_access:
    'Only the owner can give more or longer access than you have, or access without an end.',
  TEAM_CHECKPOINT_NEEDED:
    "The team's list of changes is full. It frees up when the owner's app next opens; safety changes still work.",
  TEAM_DELEGATION_OFF: 'The server has turned off changes by admins for now. Only the owner can change the team.',
  TEAM_GRANT_TOO_LONG: "That access lasts longer than the team's policy allows.",
  TEAM_GROWTH_RESERVE: "The team's member list is nearly full. Only the owner can make it bigger now.",
  TEAM_HISTORY_PRUNED:
    "This part of the team's history is no longer on the server. This device keeps what it already checked.",
  TEAM_NOT_ACCEPTED: 'Accept the team on this device first',
  TEAM_OWNER_CHANGED: "The team's owner has changed; compare the safety number again",
  TEAM_OWNER_PRIORITY: 'The owner is changing the team right now. Try again in a minute.',
  TEAM_PASSKEY_REQUIRED:
    'This team requires logging in with a passkey. Log in again with your passkey, then try again.',
  TEAM_POLICY_HOSTS: "This team's policy doesn't let members add hosts to its vaults.",
  TEAM_POLICY_SIGNED: "This setting comes from the team's signed policy. Change it in the team's policies.",
  TEAM_PROPOSAL_REQUIRED: "This change needs the owner's approval: it is sent as a proposal.",
  TEAM_RELAX_TOO_EARLY: 'This relaxation takes effect too early for the delay the owner set.',
  TEAM_ROTATION_LIMIT: 'This vault has had its key rotated three times today. Try again tomorrow, or ask the owner.',
  TEAM_SERVER_UPDATE_NEEDED: "The sync server is too old for this team's rules. Ask whoever runs it to update it.",
  TEAM_SIGNER_TAIL_SHARE:
    "You have signed half of the team's recent changes, the most one signer may. Wait until the owner's app next opens.",
  TEAM_STATEMENT_EPOCH: 'The team has changed in the meantime. Try again.',
  TEAM_STATEMENT_INVALID: "The team's member list could not be verified: {{reason}}",
  TEAM_STATEMENT_INVALID_notOffered: "The owner's signed member list does not offer you the team",
  TEAM_STATEMENT_INVALID_notSigned:
    "This team's member list has not been signed on this device yet; sync, then try again",
  TEAM_UPGRADE_TOO_LARGE: 'The member list is too large to upgrade (over 60% of the signing limit).',
  TEAM_VAULT_DELETED: "The vault was deleted for good. Restore it from this device's copy instead.",
  TEAM_VERSION_UNKNOWN: "Update Velmarch to read this team's member list",
  TIMEOUT_tmux: 'tmux did not answer',
  TIMEOUT_updates: 'Update check timed out',
  TOTP_INVALID: 'The code is wrong, or has already been used',
  TRANSFER_FAILED_leftOut: '{{count}} files or folders were not copied.',
  TRANSFER_INCOMPLETE: '{{path}} is incomplete: {{reason}}. All of its new content is in {{part}}',
  UNAUTHORIZED: 'Log in again',
  UNAVAILABLE_ca: 'The CA could not be asked for its provisioners: check its address and that it is running',
  // The message is English. In other languages, a sentence introduces it.
  UNEXPECTED: '{{message}}',
  UNSUPPORTED_CHARSET: 'Unsupported charset: {{charset}}',
  VALIDATION_accessChanged: 'The access to restore changed since it was shown; open the list again',
  VALIDATION_accessEnd: 'Access must end in the future, before the year 2100',
  VALIDATION_accessEnded: 'This access has ended. Give it again.',
  VALIDATION_authorizedKeys: 'authorized_keys is larger than 1 MiB; add the key by hand',
  VALIDATION_awsRegion: 'There is no AWS region {{region}}',
  VALIDATION_caAddress: 'Enter the CA address as https://… and its 64-digit root fingerprint',
  VALIDATION_caChanged:
    'The certificate authority was changed while the certificate was signed (on another device?): nothing was saved. Sign again',
  VALIDATION_caEveryHost: 'In a shared vault, name the hosts, such as *.example.com. A lone * would cover every host.',
  VALIDATION_caHardware:
    'A key on a security key or other hardware cannot be a certificate authority here: its private key is not on this device',
  VALIDATION_caHostNames: 'Enter the host names that this CA vouches for, such as *.example.com',
  VALIDATION_caHostsKey:
    'Hosts log in with this key: a key that signs certificates should do nothing else. Generate a new key for the CA',
  VALIDATION_caPassword: 'Enter the provisioner password',
  VALIDATION_caSignIn: "The CA's sign-in goes to {{host}}, not to {{idpHost}} as approved",
  VALIDATION_caSignInMissing: 'The CA has no OIDC provisioner called “{{provisioner}}”',
  VALIDATION_cannotExport: 'This key has no public half to export',
  VALIDATION_charset: "The host's charset lacks one of these characters",
  VALIDATION_cloudKeys: 'This group has no credentials for its cloud account yet. Enter them in its settings.',
  VALIDATION_control:
    'The value of {{names}} for {{host}} contains a control character, which a terminal would act on. Change it to use it in a snippet.',
  VALIDATION_device: 'Choose a file, not a device',
  VALIDATION_emailCode: 'The code is wrong or has expired',
  VALIDATION_fileMoved: 'The file changed while it was being read',
  VALIDATION_hardwareKey: 'Hardware keys stay on this device and cannot be shared',
  VALIDATION_https: 'The sync server must use https (plain http only on this computer)',
  VALIDATION_importComplex: 'The file is too complex to import',
  VALIDATION_importFiles: '{{pattern}} matches more than {{max}} files',
  VALIDATION_importFolder: 'The folder has more than {{max}} session files',
  VALIDATION_importSize: 'The file is too large to import: the limit is {{mib}} MiB',
  VALIDATION_intoItself: 'A folder cannot be copied into itself.',
  VALIDATION_intoTrash: 'Items cannot be restored into the trash. Go to another folder first.',
  VALIDATION_keyPassphrase: 'This key already has a passphrase; the file stays encrypted with it',
  VALIDATION_linkScheme: 'URL scheme not allowed: {{scheme}}',
  VALIDATION_macroRuns: 'A macro is already running in this terminal: cancel it first',
  VALIDATION_metadataSize: 'The metadata is larger than {{kib}} KiB',
  VALIDATION_needsPassphrase: 'Without an OS keychain Velmarch needs an app lock passphrase to protect its data',
  VALIDATION_noPublicHalf: 'This key has no public half to install',
  VALIDATION_noTagged: 'No host has these tags now',
  VALIDATION_notAFolder: 'Name a file, not a folder',
  VALIDATION_notPub: 'The .pub text is not an OpenSSH public key',
  VALIDATION_oneVault: 'Hosts of one vault at a time can be edited together',
  VALIDATION_otherPub: 'The .pub file is not the public half of this private key',
  VALIDATION_passphrase: 'The app lock passphrase must be at least 8 characters and not only digits',
  VALIDATION_pin: 'The PIN must be at least 4 characters',
  VALIDATION_place:
    'The value of {{names}} for {{host}} cannot be inserted safely at that point in the script. Move the variable, or use a plain value.',
  VALIDATION_publicHalf: 'This key has nothing to derive a public key from',
  VALIDATION_publicKeyLine: 'This is not a plain OpenSSH public key line (type, key and optional comment)',
  VALIDATION_puttyRegistry:
    'PuTTY keeps its sessions in the Windows registry; on this system, import a .reg file exported on Windows',
  VALIDATION_reader:
    '“{{command}}” might run part of the value of {{names}} for {{host}}, or take it for an option. Use a plain value, or pass it only to other commands.',
  VALIDATION_ruleAlone: 'A forwarding rule can only move together with its host',
  VALIDATION_samlCertificate: 'One of the signing certificates cannot be read',
  VALIDATION_samlComplex: 'The metadata is too complex',
  VALIDATION_samlFields: 'The identity provider needs an entity ID, a sign-in address and a signing certificate',
  VALIDATION_samlHttps: 'The address must use https',
  VALIDATION_samlMetadata: 'The metadata does not describe an identity provider',
  VALIDATION_shell:
    'The value of {{names}} for {{host}} has characters that the shell there could read as syntax, and Velmarch has not seen a POSIX shell or fish there. Use a plain value.',
  VALIDATION_snippetLines: 'A snippet variable value cannot contain a line break: {{names}}',
  VALIDATION_snippetsFile: 'The file is not a Velmarch snippets file',
  VALIDATION_snippetsNewer: 'This snippets file was made by a newer version of Velmarch',
  VALIDATION_snippetsSize: 'This is too much for one snippets file',
  VALIDATION_tokenFiles: '{{path}} has files in it: choose a new or empty folder.',
  VALIDATION_tokenHidden:
    "A token's folder cannot be a hidden folder in the home folder: choose a new or empty folder, such as Downloads/Velmarch.",
  VALIDATION_tokenHome:
    "A token's folder cannot be the home folder or a folder above it: choose a new or empty folder, such as Downloads/Velmarch.",
  VALIDATION_tokenLink: '{{path}} is a symbolic link: choose the folder itself.',
  VALIDATION_tokenOpen: '{{path}} no longer has mode 0700, so others can reach it.',
  VALIDATION_tokenOther: '{{path}} is not one of your own folders',
  VALIDATION_tokenPath: "The token's folder must be an absolute path",
  VALIDATION_tokenPrograms:
    "A token's folder cannot be {{place}} or a folder in it (programs read files there): choose a new or empty folder, such as Downloads/Velmarch.",
  VALIDATION_tokens: 'You can have at most {{max}} tokens: revoke one first.',
  VALIDATION_transferRuns: 'This transfer is still running. Cancel it first, or wait for it to finish.',
  VALIDATION_trashOrigin: 'It is not known where {{name}} was; choose a folder to restore it to',
  VALIDATION_unreadable: '{{path}} is not a file that can be read',
  VAULT_NOT_FOUND_closed: 'The vault is closed on this device.',
  VAULT_NOT_FOUND_gone: 'The vault is no longer on this device.',
  WAKE_NOT_SET: '{{host}} has no Wake-on-LAN MAC address',
  ZIP_TOO_LARGE: 'Together, the files are too large for one ZIP file.',
} as const
/**
 * Derived from the table, so a new entry there is at once a valid key. `errorWithText` accepts
 * nothing else, which leaves out the texts of `CONNECT_TEXT`: errors with those are only told
 * here, not created.
 */
type ErrorTextKey = keyof typeof ERROR_TEXT

/** What is said about these is true without knowing which host was meant. */
const CONNECT_REASONS = [
  'CONNECTION_LOST',
  'CORE_CRASHED',
  'ACCESS_ENDED',
  'KEY_PARSE_FAILED',
  'KEY_PASSPHRASE_REQUIRED',
  'KEY_PASSPHRASE_WRONG',
  'MOSH_CHAIN_UNSUPPORTED',
] as const

/** An error of any process, or its record. */
export interface AnyError {
  /**
   * Shown when no text fits. It also decides whether an error merely passes on its cause: if both
   * messages are equal, the cause is told.
   */
  message: string
  /**
   * Takes precedence over `code` when a text is chosen. An error with `code: 1` and `kind:
   * 'COMMAND_SIGNAL'` is told by the text for `COMMAND_SIGNAL`.
   */
  kind?: string
  /**
   * Used only if there is no `kind`. It can be something other than a string, such as a number,
   * and then simply matches no text.
   */
  code?: unknown
  /**
   * Read as an object: `variant` completes the key, `cause` is another error, and the other fields
   * fill placeholders of the same name. Null and undefined count as an object without fields.
   */
  details?: unknown
}

/**
 * The placeholder names of a text and what to put there. A name that is absent means that the
 * value is not known, which `knownText` relies on when it decides whether a text can be used.
 */
type Values = Record<string, string | number>

/**
 * Puts a key and its values into words in one language. There are two functions because the two
 * tables have separate keys. `this: void` lets them be handed on without their object, as
 * `knownText` does when it passes `translate.connect` to `faultText`.
 */
interface ErrorTranslator {
  /**
   * Only the placeholders of the English text are checked before this is called. A translation
   * that used a further placeholder could be called without a value for it.
   */
  error(this: void, key: ErrorTextKey, values: Values): string
  connect(this: void, key: ConnectTextKey, values: Values): string
}

/**
 * The translator for callers that pass none. `errorWithText` fills `ERROR_TEXT` directly and uses
 * this one only for the reason, so the message of an error it creates is in English whatever
 * language is shown later.
 */
const ENGLISH: ErrorTranslator = {
  error: (key, values) => interpolate(ERROR_TEXT[key], values),
  connect: (key, values) => interpolate(CONNECT_TEXT[key], values),
}

/**
 * Tells any error in words. The message of one without a text, or without the details that its text needs, follows a
 * general sentence: it may be from a newer server, from the system, or for developers.
 */
export function errorText(error: AnyError, translate: ErrorTranslator = ENGLISH): string {
  // `UNEXPECTED` gets the message as its only value. Its English text is nothing but
  // `{{message}}`, so in English the message appears as it is. Another translator can put a
  // sentence around it, which is why the message is not simply returned.
  return knownText(error, translate) ?? translate.error('UNEXPECTED', { message: error.message })
}

/**
 * The text for an error, or undefined if there is none that can be filled. Undefined leaves the
 * choice to the caller: `errorText` then uses the general sentence, while `reasonText` takes the
 * bare message, since a general sentence would not read well after “because”. The order of the
 * steps matters: a connection fault comes first, then the reasons that need no host, then a cause
 * that is only passed on, and last the error's own code.
 */
function knownText(error: AnyError, translate: ErrorTranslator): string | undefined {
  // Asked before the code is looked at, so an error that is recognized as a connection fault never
  // reaches `ERROR_TEXT`, even if its code has an entry there.
  const fault = faultOf(error)
  if (fault) return faultText(fault, translate.connect)
  // `??` falls back only on null and undefined. An empty `kind` would therefore hide the code,
  // which is why `recordOf` leaves such a `kind` out.
  const kind = error.kind ?? error.code
  // `find` returns the entry of the list instead of a boolean. That gives `reason` the type of the
  // listed names, so the compiler can check that `reason.${reason}` is a key of `CONNECT_TEXT`.
  // `kind` itself is unknown and may be a number, which equals none of them.
  const reason = CONNECT_REASONS.find((known) => known === kind)
  // No values are passed, so a reason may be added to the list only if its text has no
  // placeholders.
  if (reason) return translate.connect(`reason.${reason}`, {})

  // `Object()` turns undefined and null into an empty object, where destructuring them directly
  // would throw. `variant` and `cause` are taken out here so that the rest holds only values for
  // placeholders. The type is an assertion about data that may come from another process: nothing
  // checks it at run time.
  const { variant, cause, ...details }: { variant?: unknown; cause?: AnyError } = Object(error.details)
  // The message of an error that only passes on another one is that one's.
  if (cause && cause.message === error.message) return knownText(cause, translate)
  // The reverse of the split in `errorWithText`. `SFTP_FAILURE` with the variant `EDQUOT` gives
  // `SFTP_FAILURE_EDQUOT`. Without a variant, the filter leaves the code alone, with no underscore
  // at its end. A variant that has no entry does not fall back on the text of the bare code: the
  // error then counts as one without a text.
  const key = [kind, variant].filter(Boolean).join('_')
  // A `message` among the details replaces the error's own. This matters for errors that were
  // created from a text with that placeholder: `KEY_UNSUPPORTED` with the detail `message: 'x'`
  // has the message “This key cannot be used: x”. If the error's message won, telling it again
  // would give “This key cannot be used: This key cannot be used: x”. Without such a detail, the
  // error's own message fills the placeholder.
  const values: Values = { message: error.message, ...valuesIn(details) }
  // Set after the details, so the cause replaces a `reason` among them. Without a cause, a
  // `reason` from the details stays and can fill the placeholder. The same translator is passed
  // on, so that a reason with a known text is in the language of the sentence around it.
  if (cause) values['reason'] = reasonText(cause, translate)
  // The key is checked first, because only then is there a text whose placeholders can be read.
  // Each of them needs a value: `SFTP_PERMISSION_DENIED` asks for `path`, so without details the
  // result is undefined and the caller uses the message. Values that the text does not mention are
  // harmless. The English text decides this for every language. A text without placeholders always
  // passes.
  return isErrorTextKey(key) && placeholdersOf(ERROR_TEXT[key]).every((name) => name in values)
    ? translate.error(key, values)
    : undefined
}

/** What follows “because”: no general sentence, and no file, which stands before it. */
export function reasonText(error: AnyError, translate: ErrorTranslator = ENGLISH): string {
  // No general sentence is added here, unlike in `errorText`: an error without a text of its own
  // contributes just its message.
  const text = knownText(error, translate) ?? error.message
  // Read through `valuesIn`, just as the path within the text was, so that both have the same
  // spelling. A path `/a` with a line break at its end is `/a\x0a` in both, while the raw path
  // would not be found at the end of the text.
  const { path = '' } = valuesIn(error.details)
  // With the path `/a`, “No space left on the disk: /a” loses its last two characters and then the
  // colon and space before them. What remains fits into “/a is incomplete: No space left on the
  // disk.” A path elsewhere in the text stays. The test for an empty path is needed: every string
  // ends with the empty string, and `slice(0, -0)` is `slice(0, 0)`, which would delete the whole
  // text.
  return path && text.endsWith(path) ? text.slice(0, -path.length).replace(/[\s:]+$/, '') : text
}

/**
 * Creates an error that people read in their language. Its message is the English text. If `details` has the error that
 * caused it, that is the text's `reason`.
 */
export function errorWithText(
  key: ErrorTextKey,
  { cause, ...details }: Record<string, unknown> & { cause?: unknown } = {},
): VelmarchError {
  // Splits only at an underscore before a small letter. `PERMISSION_DENIED_viewOnly` becomes
  // `PERMISSION_DENIED` and `viewOnly`, while `SFTP_FAILURE_EDQUOT` stays whole and becomes the
  // code, without a variant. `knownText` finds the text either way, because joining the parts
  // gives the same key. A variant must therefore not contain another underscore before a small
  // letter: the third part would be lost here. The default for `code` only satisfies the type,
  // since a split always has a first part.
  const [code = key, variant] = key.split(/_(?=[a-z])/)
  // Only undefined means that there is no cause. Anything else that was thrown, even null or a
  // string, is made into a record and gives a reason.
  const reason = cause === undefined ? undefined : recordOf(cause)
  // The reason comes last and so replaces a `reason` in the details. Without a cause, the caller
  // can pass `reason` as an ordinary detail. `AI_UNREACHABLE_at` with the url `a` and a refused
  // connection as its cause begins with “Could not reach a: ”, and the reason follows. Unlike in
  // `knownText`, nothing checks that each placeholder has a value: the caller has to pass all that
  // the text names, including `message`.
  const values = { ...valuesIn(details), ...(reason && { reason: reasonText(reason) }) }
  // What `knownText` needs to tell the error again, perhaps in another language. The details are
  // kept as they were passed, not as shown, and the cause as a record instead of its English text,
  // so that it can be translated, too. `variant` comes last because it belongs to the key: a
  // detail of that name must not replace it. It is undefined for a key without one, which
  // `knownText` ignores.
  const all = { ...details, ...(reason && { cause: reason }), variant }
  return VelmarchError.from({ code, message: interpolate(ERROR_TEXT[key], values), details: all })
}

/** An error as a plain record, which can be sent to another process. */
function recordOf(error: unknown): AnyError {
  // Anything can be thrown, so the value is wrapped first: null and undefined then have no fields,
  // instead of causing an error while another one is being described.
  const { kind, code, details }: { kind?: string; code?: unknown; details?: unknown } = Object(error)
  // The fields are copied one by one because the message of an `Error` is not enumerable:
  // spreading the error or turning it into JSON would lose it. For an error that only holds
  // others, `messageOf` gives the message of the first. An empty `kind` is left out, so that
  // `knownText` goes on to the code. `details` is passed on as it is, so whatever it holds must
  // itself be fit for sending.
  return { message: messageOf(error), ...(kind && { kind }), code, details }
}

/**
 * `Object.hasOwn` instead of `in`, because the key is made from a code that can be any string:
 * `constructor` is in every plain object, but it is no text. `knownText` relies on this before it
 * reads the table. Like `placeholdersOf`, this is a constant, so the functions above can be called
 * only after the module has been evaluated.
 */
const isErrorTextKey = (key: string): key is ErrorTextKey => Object.hasOwn(ERROR_TEXT, key)

/**
 * The names between double braces, in the order of the text: `AI_REDIRECTED` gives `asked` and
 * `target`. A name that occurs twice is listed twice, which makes no difference to the check in
 * `knownText`. `matchAll` needs the `g` flag and throws without it. Spaces within the braces are
 * not matched, so the texts must be written without them.
 */
const placeholdersOf = (text: string): string[] => Array.from(text.matchAll(/\{\{(\w+)\}\}/g), ([, name = '']) => name)

/** Names may come from a host, so what is invisible in them is written out. */
function valuesIn(details: unknown): Record<string, string> {
  // Null and undefined are removed instead of being shown as words. The name is then absent, so
  // `knownText` sees that a placeholder cannot be filled and gives up the text. Other values that
  // count as false stay: a `count` of 0 is shown as “0”. Details that are missing altogether give
  // an empty result.
  const values = Object.entries<unknown>(Object(details)).filter(([, value]) => value !== undefined && value !== null)
  // Lists become one string: `['$A', '$B']` is shown as “$A, $B”. `shownName` is applied to the
  // joined string, so it covers each name in the list. Numbers become strings, too, since a limit
  // or a port can stand in a text as well as a name.
  return Object.fromEntries(
    values.map(([name, value]) => [name, shownName(Array.isArray(value) ? value.join(', ') : String(value))]),
  )
}
