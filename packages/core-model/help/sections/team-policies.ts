/*
 * Registers the help texts for a team's policies: one section() call gets a title, the place where
 * the page is found and a map from policy key to text, and the result is exported. There is no
 * logic of its own beyond building these strings. Limits reach the text through policyRange, whose
 * result is inserted while the module loads, so the limits module must be loaded first and the
 * finished text does not change afterwards. Almost all keys start with "policy."; the two that
 * close the map start with "teamAdmin." and explain the mode and the reason that go with a policy.
 */
import { policyRange } from '../limits.ts'
import { section } from '../entry.ts'

/**
 * The name given to policyRange is the entry's key without "policy.": 'policy.lock.maxMinutes'
 * asks for 'lock.maxMinutes'. Rename both together. The unit stands outside the call, so a limit
 * that changes from minutes to seconds needs new wording here too. Other figures are typed by hand
 * and follow no constant: 100 providers, 7 days of sharing without a policy, 280 characters for a
 * reason. Audit retention is also spelled out, because 0 means for ever while other values start
 * at 30, which one range cannot express. Defaults tell what holds when no policy is set, so each
 * opens with "No policy"; only the reason has none.
 */
export const teamPolicies = section('Team policies', 'Settings › Account & Sync › Teams › a team › Policies', {
  'policy.auth.require2fa': {
    label: 'Require two-factor authentication',
    summary:
      "Members need two-factor authentication on their account to open the team's vaults. The account server enforces it.",
    default: 'No policy: each member decides.',
  },
  'policy.auth.requirePasskey': {
    label: 'Require a passkey',
    summary:
      'Who must log in with a passkey: everyone, or only the owner, admins and roles that sign changes. The account server enforces it.',
    default: 'No policy: nobody needs a passkey.',
  },
  'policy.auth.requireSso': {
    label: 'Require single sign-on',
    summary:
      "Members sign in only through the team's single sign-on; the owner keeps password sign-in. Only the owner can change this, and the account server enforces it.",
    default: 'No policy: members can also log in with their password.',
  },
  'policy.apps.minVersion': {
    label: 'Oldest app version allowed',
    summary:
      'The oldest version of Velmarch that members may log in with, written like 1.2.0. The account server refuses older ones until they are updated.',
    default: 'No policy: any version.',
    caution: 'A raised minimum also reaches members who are already logged in, 24 hours after it is signed.',
  },
  'policy.lock.required': {
    label: 'Require the app lock',
    summary:
      "Members need an app lock on their device. Without one the team's vaults stay closed there, and a lock that is set cannot be turned off.",
    default: 'No policy: each member decides.',
  },
  'policy.lock.maxMinutes': {
    label: 'Longest time before the app locks',
    summary: `The longest a member's app may stay idle before it locks, ${policyRange('lock.maxMinutes')} minutes. A member's own shorter time stays.`,
    default: "No policy: each member's own auto-lock time.",
  },
  'policy.localShell.allowed': {
    label: 'Allow local shells',
    summary: "Off, members cannot open local terminals in Velmarch on a device that holds the team's vaults.",
    default: 'No policy: local shells are allowed.',
  },
  'policy.clipboard.maxClearSec': {
    label: 'Longest time a copied secret stays on the clipboard',
    summary: `The longest a secret copied from the team's vaults stays on the clipboard, ${policyRange('clipboard.maxClearSec')} seconds. A member's own shorter time stays.`,
    default: "No policy: each member's own setting.",
  },
  'policy.hosts.keysOnly': {
    label: 'Log in to hosts with keys only',
    summary:
      "The team's hosts are logged in to with keys only. No password is sent to them, whether saved, remembered or typed.",
    default: 'No policy: passwords are allowed.',
  },
  'policy.ssh.hostKeyPolicy': {
    label: 'Unknown host keys',
    summary:
      "What happens when one of the team's hosts shows a host key that is not known yet: the connection is refused, or the member is asked. A member's own stricter setting stays.",
    default: "No policy: each member's own setting.",
  },
  'policy.ssh.agentForwarding': {
    label: 'Agent forwarding',
    summary:
      "The most that may be forwarded to the team's hosts: nothing, only the key used to log in, or all keys. A stricter setting of the host or the member stays.",
    default: 'No policy: as each host and member has set it.',
    caution:
      'Where forwarding is allowed, anyone with administrator rights on a host can log in elsewhere as a member who is connected to it.',
  },
  'policy.ssh.legacyAlgorithms': {
    label: 'Allow legacy algorithms',
    summary:
      "Off, the team's hosts are never offered old, weak methods (SHA-1, CBC ciphers, ssh-rsa), whatever a host or a member has set. A host that needs them cannot be reached then.",
    default: 'No policy: as each host and member has set it.',
  },
  'policy.forwards.loopbackOnly': {
    label: 'Port forwards listen on this device only',
    summary:
      "Port forwards through the team's hosts may listen on loopback addresses only, such as 127.0.0.1, so that no other device can use them.",
    default: 'No policy: any address, once the member has approved the rule.',
  },
  'policy.hosts.membersMayAdd': {
    label: 'Members may add hosts',
    summary:
      "Off, only the owner, admins and roles that sign changes may add hosts to the team's vaults. The account server enforces it.",
    default: 'No policy: everyone who can edit a vault may add hosts.',
  },
  'policy.export.plaintext': {
    label: 'Exports without encryption',
    summary:
      "Whether the team's data may go into files that are not encrypted, such as an ssh_config or CSV export or the inventory. Encrypted backups are not affected.",
    default: 'No policy: allowed.',
  },
  'policy.items.copyOut': {
    label: 'Copying or moving items out of the team',
    summary:
      "Whether the team's items may be copied or moved into a personal vault or another team's, or only between this team's vaults.",
    default: 'No policy: allowed.',
  },
  'policy.ai.mode': {
    label: 'AI assistant',
    summary:
      "Whether the AI assistant may be used with the team's hosts and data: not at all, with the approved providers only, or with any.",
    default: 'No policy: each member decides.',
  },
  'policy.ai.approvedProviders': {
    label: 'Approved AI providers',
    summary:
      'The https addresses of the AI providers that members may use, at most 100. The list counts only while “AI assistant” is set to “Approved providers only”.',
    default: 'No policy: no provider is listed.',
  },
  'policy.share.mode': {
    label: 'Session sharing',
    summary:
      "Whether sessions on the team's hosts may be shared: not at all, for watching only, or also with a guest in control.",
    default: 'No policy: sharing is allowed.',
  },
  'policy.share.maxHours': {
    label: 'Longest shared session',
    summary: `The longest a session on one of the team's hosts may stay shared, ${policyRange('share.maxHours')} hours.`,
    default: 'No policy: up to 7 days.',
  },
  'policy.folderSync.teamData': {
    label: 'Allow team data in folder sync',
    summary: "Off, nothing from the team's vaults is written into a member's sync folder.",
    default: 'No policy: allowed.',
  },
  'policy.grants.maxDays': {
    label: 'Longest vault access',
    summary: `The longest access to a vault that anyone but the owner may give, ${policyRange('grants.maxDays')} days. It also limits how long a certificate signed by the team's own certificate authority is valid.`,
    default: 'No policy: access need not end.',
  },
  'policy.recording.required': {
    label: 'Record sessions',
    summary:
      "Every member's desktop app records each session to the team's hosts, whatever their own settings say. Recordings stay on the member's device. Only the owner can change this. Commands run on several hosts at once, velmarch-cli run and file transfers are not recorded, and members can delete their recordings.",
    default: 'No policy: each host and member decides.',
    caution: 'A recording holds everything shown in the terminal, including any secret a command printed.',
  },
  'policy.retention.recordingsMaxDays': {
    label: 'Longest time recordings are kept',
    summary: `The longest that recordings of the team's sessions are kept on members' devices, ${policyRange('retention.recordingsMaxDays')} days. Admins can only raise it.`,
    default: "No policy: each member's own setting.",
    caution: 'Setting or lowering it deletes older recordings for good, so only the owner can.',
  },
  'policy.retention.sessionLogsMaxDays': {
    label: 'Keep session logs on the server for',
    summary: `How long the server keeps the session logs uploaded to the team's vaults, ${policyRange('retention.sessionLogsMaxDays')} days. Admins can only raise it.`,
    default: 'No policy: as long as the server keeps them.',
    caution: 'Setting or lowering it deletes older logs for good, so only the owner can.',
  },
  'policy.audit.retentionDays': {
    label: 'Keep the audit log for',
    summary:
      "How many days the server keeps the team's audit log: at least 30, or 0 to keep it for ever. Admins can only raise it.",
    default: 'No policy: as long as the server keeps it.',
    caution: 'Setting or lowering it deletes older events for good, so only the owner can.',
  },
  'teamAdmin.mode': {
    label: 'Mode',
    summary:
      "“No policy” leaves the matter to each member. “Suggested” offers the team's value, and members can use their own instead. With “Locked” they cannot loosen it; a stricter value of their own stays.",
    default: 'No policy.',
    caution:
      "A policy that the app enforces guards against mistakes. It cannot stop a member who holds a vault's key and uses another program.",
  },
  'teamAdmin.reason': {
    label: 'Reason',
    summary:
      'Why the policy is set. Members see it beside the setting, and the account server can read it. Up to 280 characters.',
  },
})
