/*
 * Builds the help texts for the group form: a map from field key to an entry with a label, a
 * summary and optional parts such as default, example and caution. The map goes through section()
 * together with a title and the place where the form is found, once, when the module loads.
 * Everything here is a plain string, so limits such as 256 characters or 1 to 1440 minutes are
 * typed by hand and must be edited together with the rules they describe.
 */
import { section } from '../entry.ts'

/**
 * The key is what ties an entry to its field, so renaming one means changing whatever looks it up.
 * Name and parent carry no apps value; the cloud entries are marked desktop. The filter text
 * promises a whole-name, case-sensitive match: web-* takes web-1 but neither Web-1 nor my-web-1,
 * while web-? takes web-1 but not web-12. Keep that wording in step with the matcher, because
 * hosts of terminated instances are deleted at a refresh.
 */
export const groupEditor = section('Group', 'Hosts › New group, or Edit on a group', {
  'group.name': {
    label: 'Name',
    summary: 'The name of the group in your host list. Required, up to 256 characters.',
    example: 'Production',
  },
  'group.parent': {
    label: 'Parent group',
    summary:
      'The group this one sits in. Its hosts then also inherit the settings of every group above it. A group cannot go inside itself or one of its own subgroups.',
    default: 'None (top level).',
  },
  'group.cloudEnable': {
    label: 'Sync hosts from a cloud provider',
    summary:
      'Keeps the group filled with your running cloud servers: one host per instance, its address updated when it changes, and removed when the instance is gone. Only the instance list is read; nothing is changed at the provider.',
    default: 'Off.',
    caution:
      'The host of a terminated instance is deleted at the next refresh, together with any edits you made to it.',
    apps: 'desktop',
  },
  'group.cloudProvider': {
    label: 'Provider',
    summary: 'Where the servers run. Only AWS EC2 works; the other providers are listed as coming soon.',
    default: 'AWS EC2.',
    apps: 'desktop',
  },
  'group.cloudRegion': {
    label: 'Region',
    summary: "The provider's region to read. A group takes one region; for several, make a group for each.",
    example: 'us-east-1 or eu-west-2',
    apps: 'desktop',
  },
  'group.cloudFilter': {
    label: 'Name filter',
    summary:
      'Compared with the Name tag. The whole name has to match and capitals matter; * stands for any run of characters and ? for exactly one. With a filter, instances without a Name tag are left out. Empty takes every running or starting instance of the region. Hosts that are already in the group stay.',
    default: 'Empty (all instances).',
    example: 'web-*',
    apps: 'desktop',
  },
  'group.cloudRefresh': {
    label: 'Refresh every (minutes)',
    summary: 'How often the instance list is read again while the app is open, 1 to 1440 minutes.',
    default: '60.',
    apps: 'desktop',
  },
  'group.cloudAccessKeyId': {
    label: 'Access key ID',
    summary:
      'The public half of an AWS access key that may list EC2 instances. Leave both key fields blank to keep the saved ones.',
    example: 'AKIA…',
    caution:
      'Kept on this device only, never synced or shared with your team. Each device that should sync needs its own.',
    apps: 'desktop',
  },
  'group.cloudSecretAccessKey': {
    label: 'Secret access key',
    summary: 'The secret half of the access key. It signs the request for the instance list.',
    caution:
      "Kept on this device only and never shown again. Use a key that can only read EC2, not your account's main key.",
    apps: 'desktop',
  },
  'group.cloudSessionToken': {
    label: 'Session token',
    summary:
      'Only for temporary AWS credentials, from single sign-on or an assumed role, which come in three parts. Leave it empty for an ordinary access key.',
    default: 'None.',
    apps: 'desktop',
  },
})
