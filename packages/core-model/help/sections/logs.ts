/*
 * Holds the help text for the fields around session logs, recordings and the audit export. Two
 * calls to section run once, when the module loads, and each takes a title, the place in the app
 * where the fields are found, and a map from field key to entry. Numeric bounds are read from the
 * recording-retention constants and the SessionLog schema while the template strings are built, so
 * a changed bound reaches the help without an edit here. No state is kept, and neither section
 * depends on the other.
 */
import {
  RECORDING_MAX_SIZE_MB,
  RECORDING_RETENTION_DAYS,
  RECORDING_STORAGE_MB,
} from '../../terminal/recording-retention.ts'
import { SessionLog } from '../../terminal/session-log.ts'
import { between, maxLen } from '../limits.ts'
import { section } from '../entry.ts'

/**
 * maxLen is handed the schema's own comment field instead of a copied number, so the limit in the
 * sentence follows the schema. Renaming that field in SessionLog means changing the reference here
 * too.
 */
export const logsForm = section('Logs', 'Logs (desktop)', {
  'logs.comment': {
    label: 'Comment',
    summary: `A note shown under the log in the list, so you can find it again. Up to ${maxLen(SessionLog.shape.comment)} characters. It syncs with the log.`,
    example: 'Database upgrade, second attempt',
    apps: 'desktop',
  },
})

/**
 * The bounds in the three settings are computed, but their defaults are plain text and have to be
 * edited here when a default changes. The storage rule works with the size rule: at the defaults,
 * 20 full parts of 50 MB take 1,000 of the 1,024 MB, and a 21st brings the total to 1,050, so the
 * oldest finished part goes. Entries under settings. carry no label, while the form fields do. For
 * the two audit dates and the event types, empty is a valid answer that widens the export, which
 * is why each summary says what it means.
 */
export const sessionRecordings = section(
  'Session recordings and exports',
  "Settings › Logs (desktop); a terminal's menu › Record this session…; Recordings",
  {
    'settings.recording.maxSizeMb': {
      summary: `How large one recording may grow, ${between(RECORDING_MAX_SIZE_MB)} MB. A longer session is not cut off: it continues in part 2 and so on, and each part plays on its own. The limit is never more than the space for recordings.`,
      default: '50 MB.',
      apps: 'desktop',
      learnMore: 'docs/session-recording.md',
    },
    'settings.recording.retentionDays': {
      summary: `Recordings older than this are deleted from this device, ${between(RECORDING_RETENTION_DAYS)} days. 0 keeps them until you delete them or the space runs out. This is checked when the app starts and after each recording ends.`,
      default: '30 days.',
      apps: 'desktop',
      learnMore: 'docs/session-recording.md',
    },
    'settings.recording.storageMb': {
      summary: `How much space all recordings on this device may take together, ${between(RECORDING_STORAGE_MB)} MB. Beyond that the oldest are deleted until the rest fit, but never one that is still running, nor the newest finished one. The logs of local terminals have the same limit of their own.`,
      default: '1,024 MB.',
      apps: 'desktop',
      learnMore: 'docs/session-recording.md',
    },
    'recording.sessionInput': {
      label: 'Also record what I type in this session',
      summary:
        'Keeps your keystrokes beside the output, except after a prompt that asks for a secret, up to Enter, Ctrl-C or Ctrl-D. Such a prompt is a line ending in “password:”, “passphrase:”, “PIN:” and the like, also in the common European languages, Russian, Japanese, Chinese and Korean, and also when it echoes * for each key.',
      default: 'Off: only what the terminal showed is recorded.',
      caution:
        'Secrets the app cannot recognise are recorded: a password pasted into a command line, a token, or the answer to a prompt that is worded otherwise or is not at the end of the last line.',
      apps: 'desktop',
      learnMore: 'docs/session-recording.md',
    },
    'export.format': {
      label: 'File format',
      summary:
        'CSV has one row per event under a header row; NDJSON has one JSON object per line. Both carry the same fields.',
      default: 'CSV.',
      apps: 'desktop',
      learnMore: 'docs/audit-export.md',
    },
    'audit.from': {
      label: 'From',
      summary:
        "The first day of the export, from its start in this computer's time zone. Empty means from the team's first event.",
      apps: 'desktop',
      learnMore: 'docs/audit-export.md',
    },
    'audit.to': {
      label: 'To',
      summary: 'The last day of the export, to its end. Empty means up to now.',
      apps: 'desktop',
      learnMore: 'docs/audit-export.md',
    },
    'audit.types': {
      label: 'Event types',
      summary:
        'The kinds of event to export, separated by commas, such as member.added, vault.shared. Empty means every kind.',
      default: 'Every kind.',
      apps: 'desktop',
      learnMore: 'docs/audit-export.md',
    },
  },
)
