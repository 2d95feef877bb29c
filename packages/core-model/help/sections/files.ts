/*
 * Supplies the help text for working with files over SFTP, split into one block for dialog fields
 * and one for the settings page. Both are built by section when the module loads and hold nothing
 * but literal strings. Dialog entries carry the label of the field they explain, while settings
 * entries go without one and are matched by their "settings." key. Nothing is read from the limits
 * module here, so numbers such as the 0 to 365 day span have to be kept equal to the real limits
 * by hand. Several topics appear in both blocks, and their wording has to stay in agreement.
 */
import { section } from '../entry.ts'

/**
 * The octal examples follow from adding 4, 2 and 1 per digit: 644 is 4+2 for the owner and 4 for
 * the others, and 755 is 4+2+1, then 4+1 twice. The chmodOnly example runs in two passes because
 * one number rarely suits a mixed tree: 644 on folders would take away the execute bit needed to
 * enter them, while 755 on files would make them executable. altLabels lists further wordings
 * under which the same entry applies, so a field shown with different text needs its wording added
 * there, not a second entry. Entries without apps name no platform limit.
 */
export const sftpDialogs = section('SFTP: files and folders', "SFTP › a pane's “+ New”, a file's menu", {
  'sftp.name': {
    label: 'Name',
    summary:
      'The name of the file or folder. It cannot be empty, “.” or “..”, contain a slash, or be a name already used in this folder.',
  },
  'sftp.linkName': {
    label: 'Link name',
    summary:
      'The name of the symbolic link in this folder. It cannot be empty, “.” or “..”, contain a slash, or be a name already used here.',
    apps: 'desktop',
  },
  'sftp.linkTarget': {
    label: 'Target path',
    summary:
      'The path the link points at. It is stored as you type it and not checked, so a link can point at something that does not exist yet.',
    example: '/var/www/releases/current',
    apps: 'desktop',
  },
  'sftp.permissionBits': {
    label: 'Permissions',
    summary:
      "Who may read, write and execute: the owner, the owner's group and everyone else. For a folder, execute means it may be entered. The boxes and the octal number show the same thing. With several items, a box with a bar is one that only some have; only the boxes you change are applied, and each item keeps the rest.",
    apps: 'desktop',
  },
  'sftp.octal': {
    label: 'Octal',
    summary:
      'The permissions as three digits, for owner, group and others: read 4, write 2 and execute 1, added together.',
    example: '644 for a file (owner writes, all read), 755 for a folder or program',
    caution:
      'On desktop the number sets all three digits on every item, and a leading fourth digit (setuid, setgid, sticky) is ignored: those bits stay as they are. The phone applies all four.',
    altLabels: ['Permissions (octal)'],
  },
  'sftp.recursive': {
    label: 'Apply to folder contents',
    summary: 'Applies the change to everything inside the folder too, however deep.',
    default: 'Off.',
    caution: 'There is no undo.',
    altLabels: ['Apply to the contents of folders among the … items', 'Apply to contents'],
  },
  'sftp.chmodOnly': {
    label: 'Change',
    summary:
      'What the change applies to: files and folders, files only or folders only. The last two leave symbolic links alone.',
    default: 'Files and folders.',
    example: '644 with Files only, then 755 with Folders only',
    apps: 'desktop',
  },
  'sftp.uid': {
    label: 'Owner (uid)',
    summary:
      'The number of the user who owns the item. Leave it as it is to keep the owner; changing it normally needs administrator rights on the server.',
    example: '1000',
  },
  'sftp.gid': {
    label: 'Group (gid)',
    summary: 'The number of the group the item belongs to. Leave it as it is to keep the group.',
    example: '33 (www-data on Debian)',
  },
  'sftp.conflictAll': {
    label: 'Apply to all remaining conflicts',
    summary: 'The answer you give now is used for every other file of this transfer that already exists.',
    default: 'Off.',
    caution: 'With Replace, the remaining files are overwritten without another question.',
    altLabels: ['Apply to all', 'Upload further saves without asking'],
  },
  'sftp.openWithApp': {
    label: 'Application',
    summary:
      'The program that opens the file: a full path or a command on your PATH. It gets the file as its only argument. On Windows it must be a program (.exe), not a .cmd or .bat launcher.',
    example: '/usr/bin/code, or C:\\Program Files\\Notepad++\\notepad++.exe',
    apps: 'desktop',
  },
  'sftp.openWithRemember': {
    label: 'Always use this app for .… files',
    summary:
      'Keeps this program for the file extension, so that “Open with” does not ask again. The list is in Settings › SFTP › Open with.',
    default: 'On.',
    apps: 'desktop',
  },
  'openIn.host': {
    label: 'Host',
    summary: 'The saved host that the shared files are uploaded to, over SFTP.',
    apps: 'mobile',
  },
  'openIn.directory': {
    label: 'Remote directory',
    summary: 'The folder on the host that the shared files go into.',
    default: '/tmp',
    example: '/home/deploy/uploads',
    apps: 'mobile',
  },
})

/**
 * The keys of choices in conflictDefault are the identifiers and the values are the words shown,
 * so a reworded label leaves the key alone; keepBoth shows as "keep both". For unfinishedDays, 0
 * is a special value and not a zero-day limit: it keeps partial files until they are discarded,
 * whereas 1 would remove them after a day. The .exe rule and the single file argument in openWith
 * are also stated for sftp.openWithApp above, so change the two together. The same goes for the
 * menu path "Settings › SFTP › Open with", which the openWithRemember entry quotes. Windows paths
 * need doubled backslashes in these strings.
 */
export const settingsSftp = section('Settings: SFTP', 'Settings › SFTP', {
  'settings.sftp.showHidden': {
    summary:
      "Lists files whose names start with a dot in a new file pane. Each pane's menu can switch this for that pane.",
    default: 'Off.',
  },
  'settings.sftp.conflictDefault': {
    summary:
      'What a transfer does when the destination already has a file of that name: ask each time, replace it, skip it, or keep both (the new one gets a number).',
    default: 'Ask.',
    caution: '“Replace” overwrites existing files without asking.',
    choices: { ask: 'ask', replace: 'replace', skip: 'skip', keepBoth: 'keep both' },
  },
  'settings.sftp.verifyResumed': {
    summary:
      'When a transfer continues after a pause, a retry or a lost connection, the finished file is compared with its source by SHA-256 before it gets its name. The host is asked to run sha256sum on its copy and nothing else. Where it cannot, or with this off, only the size is compared, and the transfer says so.',
    default: 'On.',
    caution:
      'A checksum reads the whole file again on both sides, so a very large file takes longer. An uninterrupted transfer is not checked, except a copy from one host straight to another, which always is: by SHA-256 where both have sha256sum, otherwise by size.',
  },
  'settings.sftp.unfinishedDays': {
    summary:
      'A transfer that fails, or is unfinished when the app closes, leaves files that end in .velmarchpart at its destination and is listed under Unfinished in Transfers, with Resume and Discard. After this many days, the entry and the partial files are deleted; on a host, the next time its files are opened. Those on a host you only quick-connected to are not tracked: remove them by hand.',
    default: '7 days. It can be 0 to 365.',
    example: '0, shown as "Never", keeps unfinished transfers until you discard them.',
    caution:
      'Only these partial files are deleted. Files that have already arrived stay as they are, and one that was only partly overwritten stays incomplete.',
  },
  'settings.sftp.trash': {
    summary:
      "Deleting on a host moves the items into .velmarch-trash in your home folder there. Trash, in the pane's menu, lists them with Restore and Delete permanently. Nothing is copied, so a large folder goes at once. Files on this computer are not affected.",
    default: 'On.',
    caution:
      'The trash takes space on the host until you empty it. An item on a different disk from your home folder cannot be moved there: you are asked whether to delete it for good. With this off, deleting is always for good.',
    apps: 'desktop',
  },
  'settings.sftp.downloadDir': {
    summary:
      'Where Download puts files, and where the local pane opens. With no folder set, Download asks each time, starting in Downloads, and the local pane opens in your home folder. Kept per computer.',
    default: 'None: ask each time.',
    apps: 'desktop',
  },
  'settings.sftp.openWith': {
    summary:
      'Which program “Open with” starts for a file extension. Type the extension with or without the dot; capitals do not matter. The program is a full path or a command on your PATH, and gets the downloaded file as its only argument. On Windows it must be a program (.exe), not a .cmd or .bat launcher.',
    default: 'No programs set.',
    example: '.log → /usr/bin/code, or .log → C:\\Windows\\System32\\notepad.exe',
    apps: 'desktop',
  },
})
