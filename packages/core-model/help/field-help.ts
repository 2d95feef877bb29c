/*
 * Merges the help entries of all sections into one flat table, whose keys are whole ids such as
 * `host.port`. The sections' titles and menu paths are not carried over. `HelpId` is derived from
 * the merged keys, so a new entry in a listed section becomes a valid id by itself, but a new
 * section must be spread here first. If two sections had the same id, the later spread would
 * replace the earlier entry. Code that knows the id uses `fieldHelp`; code that has only a
 * setting's key uses `settingHelp`.
 */
import type { FieldHelpEntry } from './entry.ts'
import { accountConnect, accountProfile, folderSync, keyDirectory } from './sections/account.ts'
import { settingsAi, settingsCli, settingsOther } from './sections/app-settings.ts'
import { settingsAppearance } from './sections/appearance.ts'
import { backups, importExport } from './sections/backups.ts'
import { certificateAuthority, certificateEditor, stepCa } from './sections/certificates.ts'
import { settingsLinks, settingsSsh } from './sections/connection-settings.ts'
import { settingsSftp, sftpDialogs } from './sections/files.ts'
import { forwardRule } from './sections/forwarding.ts'
import { groupEditor } from './sections/groups.ts'
import { hostAdvanced, hostBasics, hostSignIn } from './sections/host.ts'
import { hostDialogs, inventory, pullFile, pushFile, tailscaleImport, tmuxPicker } from './sections/hosts-screen.ts'
import { identityEditor, keyActions, keyGenerate, keyImport, keyLoad } from './sections/keys.ts'
import { logsForm, sessionRecordings } from './sections/logs.ts'
import { settingsNotifications } from './sections/notifications.ts'
import { lockForms, settingsSecurity } from './sections/security.ts'
import { aiPanel, prompts, serialForm, sessionAppearance, shareSession } from './sections/sessions.ts'
import { snippetEditor } from './sections/snippets.ts'
import { teamPolicies } from './sections/team-policies.ts'
import { teamAdmin, teamsAndVaults } from './sections/teams.ts'
import { settingsTerminal } from './sections/terminal-settings.ts'

/**
 * The English help texts for all fields. Windows import this on demand, because it is large and generated from the
 * schemas.
 */
export const FIELD_HELP = {
  ...hostBasics.entries,
  ...hostSignIn.entries,
  ...hostAdvanced.entries,
  ...groupEditor.entries,
  ...hostDialogs.entries,
  ...tailscaleImport.entries,
  ...pushFile.entries,
  ...pullFile.entries,
  ...inventory.entries,
  ...tmuxPicker.entries,
  ...identityEditor.entries,
  ...keyGenerate.entries,
  ...keyImport.entries,
  ...keyLoad.entries,
  ...keyActions.entries,
  ...certificateEditor.entries,
  ...certificateAuthority.entries,
  ...stepCa.entries,
  ...forwardRule.entries,
  ...snippetEditor.entries,
  ...sftpDialogs.entries,
  ...serialForm.entries,
  ...shareSession.entries,
  ...prompts.entries,
  ...aiPanel.entries,
  ...logsForm.entries,
  ...accountConnect.entries,
  ...accountProfile.entries,
  ...keyDirectory.entries,
  ...teamsAndVaults.entries,
  ...teamPolicies.entries,
  ...teamAdmin.entries,
  ...folderSync.entries,
  ...lockForms.entries,
  ...settingsAppearance.entries,
  ...settingsTerminal.entries,
  ...settingsSsh.entries,
  ...settingsLinks.entries,
  ...settingsSftp.entries,
  ...settingsSecurity.entries,
  ...settingsAi.entries,
  ...settingsOther.entries,
  ...settingsNotifications.entries,
  ...settingsCli.entries,
  ...importExport.entries,
  ...backups.entries,
  ...sessionAppearance.entries,
  ...sessionRecordings.entries,
} as const

/** The id of a field's help. An unknown one does not compile. */
export type HelpId = keyof typeof FIELD_HELP

/**
 * The declared result is the general entry type, so callers can read optional parts such as
 * `caution` for any id, and get undefined where the entry has none.
 */
export function fieldHelp(id: HelpId): FieldHelpEntry {
  return FIELD_HELP[id]
}

/** What the help says about a setting, if it has its own. */
export function settingHelp(settingKey: string): string | undefined {
  // The wider type lets any string be looked up and makes the result possibly undefined, which the
  // optional access below then has to handle.
  const entries: Readonly<Partial<Record<string, FieldHelpEntry>>> = FIELD_HELP
  // The id is one flat key, not a path: `terminal.backgroundOpacity` is found as
  // `settings.terminal.backgroundOpacity`.
  return entries[`settings.${settingKey}`]?.summary
}
