/*
 * Describes how data enters and leaves the app: imports from other programs, encrypted backup
 * files, snapshots on the device, and the question asked before a sync removes many items. Two
 * section calls divide this, one for the import and export page and one for snapshots and the sync
 * question, and both run when the module loads. Ids starting with "backup." and "backups." differ
 * by one letter but belong to different sections. Both sections have an entry labelled Backup
 * password, so a label alone does not identify an entry.
 */
import { section } from '../entry.ts'

/**
 * The entries follow the course of an import: choose the format, supply the text, map the columns,
 * settle conflicts, pick key files and a target vault. Two defaults depend on the situation. A
 * conflict is skipped unless the saved host may be another customer's, and key files start ticked
 * only for your own vault, because everyone with access to a shared one could use them. Replace
 * works field by field: if the file gives an address and port, those change and a saved note
 * stays. One entry, import.csvColumn, is worded to suit whichever field the column is for.
 */
export const importExport = section('Import, export and backup', 'Settings › Import / Export (desktop)', {
  'import.kind': {
    label: 'Source',
    summary:
      "The format of what you import: an OpenSSH config file, a known_hosts file, a CSV spreadsheet, or an export of PuTTY, MobaXterm, SecureCRT or Velmarch (JSON). On Windows, “This computer's PuTTY” reads the saved sessions straight from the registry; a .reg file exported elsewhere works on every system.",
    default: 'ssh_config.',
    apps: 'desktop',
  },
  'import.content': {
    label: 'Paste text',
    summary: 'The contents of the file, for when you have the text but not the file.',
    apps: 'desktop',
  },
  'import.csvColumn': {
    label: 'A CSV column',
    summary:
      "The header, from the first line of your CSV file, of the column that holds this field; capitals do not matter. Leave it blank when the header is the field's name or a usual word for it, such as Name, Host or Login. Only an address is required, and a header that matches nothing is ignored.",
    example: 'Host',
    apps: 'desktop',
  },
  'import.conflict': {
    label: 'Conflicts',
    summary:
      'What happens to an imported host that you already have: it is skipped, replaces the saved one, or is added as a duplicate.',
    default: "Skip, or Duplicate if the saved host may be another customer's.",
    caution: '“Replace” overwrites what the file says about the host, and keeps the rest.',
    apps: 'desktop',
  },
  'import.keyFiles': {
    label: 'Key files',
    summary:
      'The private key files the import names (IdentityFile lines, a PuTTY or session key). A ticked key is stored in the vault you import into, where everyone with access can use it. For your own vault, all start ticked; for a team or shared vault, none do.',
    caution:
      "Only files in your home folder or the import file's folder are read. Others are listed under “Files outside your home folder” and read only if you choose “Read these files too”. Network paths are never read.",
    apps: 'desktop',
  },
  'import.targetVault': {
    label: 'Import into vault',
    summary:
      'The vault in which the imported hosts, groups and rules are created. Everyone with access to it sees them.',
    apps: 'desktop',
  },
  'backup.password': {
    label: 'Backup password',
    summary:
      'Encrypts the backup file, at least 8 characters. The backup holds every vault, keys and saved passwords included.',
    caution:
      'Nobody can retrieve the password, and without it the backup cannot be opened. Anyone with the file and the password has all your keys.',
    apps: 'desktop',
  },
  'restore.password': {
    label: 'Password of the backup to restore',
    summary:
      'The password the backup file was encrypted with. Items go back to the vault they came from, or to your personal vault when that one is not on this device.',
    caution:
      'An item that still exists here is overwritten by the copy from the backup. A file that comes from elsewhere does so only if you tick it.',
    apps: 'desktop',
  },
})

/**
 * Restoring a snapshot and restoring a file differ in what they remove. Suppose the copy holds A
 * and B, and the vault now has a changed B and a new C. backups.restore brings back A, reverts B
 * and removes C; backups.restoreFile also brings back A and overwrites B, but C stays. The sync
 * question has two thresholds. Losing 21 items triggers it, while 20 do not by number alone.
 * Losing 5 of 8 snippets triggers it, being over half, but 5 of 10 is exactly half and 3 of 4 is
 * fewer than five.
 */
export const backups = section(
  'Backups and the sync safety net',
  'Settings › Backups; the question a sync asks before it removes many items',
  {
    'backups.backUpNow': {
      label: 'Back up now',
      summary:
        'Takes a snapshot of everything in your vaults: hosts, groups, identities, keys, snippets, known hosts, port forwarding rules and synced settings, but no session recordings. It stays on this device, encrypted, until you delete it. A snapshot is also taken automatically once a day if something has changed, and before an update, the first change that sync brings after each start, the removal of many items, logging out, an import that replaces hosts, and a restore.',
      caution: 'Without sync or an exported backup file, a snapshot is lost with the device.',
      learnMore: 'docs/data-safety.md',
    },
    'backups.restore': {
      label: 'Restore',
      summary:
        'Makes your vaults exactly what the snapshot holds: items deleted since come back, changed ones return to their old state, and added ones are removed. You first see how many of each. A snapshot “Before a restore” is taken, and restoring that one undoes it. Vaults that you share with others change only if you tick them.',
      caution: 'With sync on, the restored state is sent to your other devices.',
    },
    'backups.export': {
      label: 'Export',
      summary:
        'Makes an encrypted .velmarchbackup file from this snapshot, where you choose. It opens on any device with its password: on desktop in Settings › Import / Export, on the phone with “Restore from a backup file”.',
    },
    'backups.exportPassword': {
      label: 'Backup password',
      summary: 'Encrypts the backup file, at least 8 characters.',
      caution:
        'The password cannot be retrieved. The file holds every vault of the snapshot, keys and saved passwords included.',
    },
    'backups.delete': {
      label: 'Delete',
      summary: 'Removes this one snapshot from this device. Your hosts, keys and other snapshots stay.',
      caution: 'A deleted snapshot cannot be brought back.',
    },
    'backups.restoreFile': {
      label: 'Restore from a backup file',
      summary:
        "Reads a backup file into your vaults. Items you already have are overwritten with the file's version, and nothing is removed. A snapshot “Before an import” is taken first.",
      apps: 'mobile',
    },
    'backups.filePassword': {
      label: 'Password of the backup file',
      summary: 'The password the backup file was encrypted with. Without the right one nothing changes.',
      apps: 'mobile',
    },
    'sync.keepLocal': {
      label: 'Keep my local data',
      summary:
        'Keeps everything on this device and sends the items back to the server, so that your other devices get them again. You are asked when a sync would remove more than 20 items at once, or 5 or more of one kind that are over half of what you have of it.',
      default: 'This is the safe choice, and nothing is removed until you choose.',
    },
    'sync.removeHere': {
      label: 'Remove them here too',
      summary: 'Removes the listed items from this device as well.',
      caution: 'If that turns out to be a mistake, the snapshot taken just before is in Settings › Backups.',
    },
  },
)
