/*
 * Builds the notification settings: general and system switches, quiet hours, a test button, one
 * switch per notification kind, and rules that match terminal output by pattern. The main switch
 * disables the system and kind controls without changing their stored values. The kind switches
 * are generated from a label table that the type checker keeps in step with the shared list of
 * kinds. Edits to quiet hours, kinds and rules are updaters over the stored value, so saves that
 * follow each other closely keep one another's changes.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { messageOf } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { NOTIFICATION_KINDS, type NotificationKind } from '#core-model/notifications/notification-kinds'
import {
  NOTIFICATION_RULES_MAX,
  NOTIFICATION_RULE_NAME_MAX,
  type NotificationRule,
  formatMinuteOfDay,
} from '#core-model/notifications/notifications'
import { type SafeRegexProblem, compileSafeRegex } from '#core-model/text/safe-regex'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Fields } from '../../../kit/forms/Fields.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { Group } from '../../../kit/forms/Group.tsx'
import { InfoRow } from '../../../kit/forms/InfoRow.tsx'
import { RowError } from '../../../kit/forms/RowError.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { useSetting } from '../../../state/settings.ts'
import { isBlank } from '../../../validation/fields.ts'
import { useSettingsPage } from '../context.ts'
import { LONG_COMMAND_SECONDS, QUIET_MINUTES } from '../presets.ts'
import { ChoiceRow, SettingChoice, SettingSwitch, useSettingRow } from '../rows.tsx'

export function NotificationsPage() {
  const { t } = useTranslation('settings')
  // Passed down as the disabled flag. The test button and the terminal group do not receive it and
  // stay usable while notifications are off.
  const isOff = !useSetting('notifications.enabled')
  return (
    <PageFrame title={t('categories.notifications')}>
      <p className="text-muted">{t('notifications.intro')}</p>
      <Group title={t('groups.notifyGeneral')}>
        <SettingSwitch settingKey="notifications.enabled" />
        <InfoRow label={t('notifications.security')} value={t('notifications.securityValue')} />
      </Group>
      <Group title={t('groups.notifySystem')} description={t('notifications.systemNote')}>
        <SettingSwitch settingKey="notifications.whenInFront" disabled={isOff} />
        <SettingSwitch settingKey="notifications.sound" disabled={isOff} />
        <SettingSwitch settingKey="notifications.hideDetails" disabled={isOff} />
        <QuietHoursRows disabled={isOff} />
      </Group>
      <TestNotification />
      <KindSwitches disabled={isOff} />
      <Group title={t('groups.notifyTerminal')} description={t('notifications.terminalIntro')}>
        <SettingChoice settingKey="notifications.longCommandSec" {...LONG_COMMAND_SECONDS(t)} />
        <SettingChoice settingKey="notifications.quietMin" {...QUIET_MINUTES(t)} />
        <NotificationRules />
      </Group>
    </PageFrame>
  )
}

/**
 * Sends a test and shows its outcome in a status line. The last result stays on screen during a
 * new test until the next answer replaces it.
 */
function TestNotification() {
  const { t } = useTranslation('settings')
  const { settled } = useSettingsPage()
  const [isSending, setSending] = useState(false)
  const [result, setResult] = useState<InvokeAnswer<'notifications.test'>>()

  async function send() {
    setSending(true)
    try {
      // Awaited before the test is requested, so the order of these two calls must stay. A
      // rejection here is shown like a failed test.
      await settled()
      setResult(await invoke('notifications.test'))
    } catch (error) {
      // Gives a thrown error the same form as an answer from the call, so the rendering below has
      // one type to deal with.
      setResult({ outcome: 'failed', detail: messageOf(error) })
    }
    // Reached after success and failure alike, because the catch does not rethrow; without it the
    // button would stay busy.
    setSending(false)
  }

  return (
    <div className="flex flex-col items-start gap-2">
      <Button busy={isSending} onClick={() => void send()}>
        {t(isSending ? 'notifications.testing' : 'notifications.test')}
      </Button>
      <p role="status" className="text-sm wrap-anywhere text-muted select-text empty:hidden">
        {result?.outcome === 'failed' && result.detail
          ? t('notifications.testResult.failedDetail', { detail: result.detail })
          : result && t(`notifications.testResult.${result.outcome}`)}
      </p>
    </div>
  )
}

/**
 * Every half hour of a day as minutes since midnight: index 0 gives 0, index 19 gives 570, which
 * is half past nine, and the last index, 47, gives 1410, half past eleven at night. The value 1440
 * is not included, as it would be midnight again.
 */
const HALF_HOURS = Array.from({ length: 48 }, (_, index) => ({
  value: index * 30,
  label: formatMinuteOfDay(index * 30),
}))

/**
 * The switch and both times live in one stored object. Each control spreads the stored object and
 * replaces its own field, so turning quiet hours off hides the times but keeps them for the next
 * time they are turned on.
 */
function QuietHoursRows({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('notifications.quietHours')
  const time = { options: HALF_HOURS, formatCustom: formatMinuteOfDay }
  return (
    <>
      <SwitchRow
        {...row}
        disabled={disabled}
        value={value.enabled}
        onValueChange={(enabled) => void save((stored) => ({ ...stored, enabled }))}
      />
      {value.enabled && (
        <>
          <ChoiceRow
            {...time}
            label={t('notifications.quietFrom')}
            help="settings.notifications.quietFrom"
            value={value.from}
            onChange={(from) => save((stored) => ({ ...stored, from }))}
          />
          <ChoiceRow
            {...time}
            label={t('notifications.quietUntil')}
            help="settings.notifications.quietUntil"
            value={value.to}
            onChange={(to) => save((stored) => ({ ...stored, to }))}
          />
        </>
      )}
    </>
  )
}

/**
 * The union of kinds whose entry in NOTIFICATION_KINDS has 'setting' as its switch. The mapped
 * type turns each other kind into never, and never disappears from the union when the type is
 * indexed.
 */
type SwitchableKind = {
  [Kind in NotificationKind]: (typeof NOTIFICATION_KINDS)[Kind]['switch'] extends 'setting' ? Kind : never
}[NotificationKind]

/**
 * One suffix per kind, used for both the label and the help id: 'sync.failed' leads to
 * notifications.syncFailed and settings.notifications.syncFailed. The satisfies clause makes a
 * missing or surplus kind a compile error, while as const keeps the exact strings that the
 * translation keys are built from.
 */
const LABELS = {
  'session.disconnected': 'sessionDisconnected',
  'session.reconnected': 'sessionReconnected',
  'session.reconnectFailed': 'sessionReconnectFailed',
  'transfer.finished': 'transferFinished',
  'transfer.failed': 'transferFailed',
  'transfer.needsAnswer': 'transferNeedsAnswer',
  'forward.stopped': 'forwardStopped',
  'forward.autoStarted': 'forwardAutoStarted',
  'sync.failed': 'syncFailed',
  'account.newDevice': 'newDevice',
  'team.joined': 'teamJoined',
  'team.memberWaiting': 'teamMemberWaiting',
  'team.accessChanged': 'teamAccessChanged',
  'team.removed': 'teamRemoved',
  'share.request': 'shareRequest',
  'app.update': 'appUpdate',
  'app.unfinishedTransfers': 'unfinishedTransfers',
  'app.cutShort': 'cutShort',
  'app.lockedWithTransfers': 'lockedWithTransfers',
} as const satisfies Record<SwitchableKind, string>

/**
 * Sets the order of the sections. The first item must equal the group of a kind in
 * NOTIFICATION_KINDS, and the second is the suffix of the title key. A switchable kind whose group
 * is absent from this list would get no switch.
 */
const GROUPS = [
  ['connection', 'notifyConnection'],
  ['transfer', 'notifyTransfer'],
  ['forward', 'notifyForward'],
  ['account', 'notifyAccount'],
  ['app', 'notifyApp'],
] as const

/**
 * Object.keys is typed as string[], and the cast holds because the satisfies clause limits LABELS
 * to these kinds. The key order of LABELS is also the order of the switches within a group.
 */
const KINDS = Object.keys(LABELS) as SwitchableKind[]

/**
 * The stored value may lack a kind, in which case the kind's own default is shown. The fallback
 * uses ?? so that a stored false counts as a choice and is not replaced by a default of true.
 * Changing one switch writes only that kind, so the others keep following their defaults.
 */
function KindSwitches({ disabled }: { disabled: boolean }) {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('notifications.kinds')
  return (
    <div id={`setting-${row.settingKey}`} className="flex flex-col gap-5">
      {GROUPS.map(([group, title]) => (
        <Group
          key={group}
          title={t(`groups.${title}`)}
          description={group === 'account' && t('notifications.accountNote')}
        >
          {KINDS.filter((kind) => NOTIFICATION_KINDS[kind].group === group).map((kind) => (
            <SwitchRow
              key={kind}
              label={t(`notifications.${LABELS[kind]}`)}
              help={`settings.notifications.${LABELS[kind]}`}
              disabled={disabled}
              value={value[kind] ?? NOTIFICATION_KINDS[kind].enabled}
              onValueChange={(isOn) => void save((stored) => ({ ...stored, [kind]: isOn }))}
            />
          ))}
        </Group>
      ))}
      <RowError settingKey={row.settingKey} />
    </div>
  )
}

/**
 * Lists the stored rules and offers the form for a new one. Rules carry an id, so two with the
 * same name can still be told apart when one is removed.
 */
function NotificationRules() {
  const { t } = useTranslation(['settings', 'common'])
  const { row, value: rules, save } = useSettingRow('notifications.rules')
  const remove = (id: string) => save((stored) => stored.filter((rule) => rule.id !== id))
  // Tests the limit again on the stored list, which may have grown since the form was validated. A
  // full list is returned unchanged.
  const add = (added: NotificationRule) =>
    save((stored) => (stored.length < NOTIFICATION_RULES_MAX ? [...stored, added] : stored))

  return (
    <div id={`setting-${row.settingKey}`} className="flex flex-col gap-2 px-3 py-2">
      <RowText label={row.label} description={t('notifications.rulesHint')} />
      {rules.length === 0 ? (
        <p className="text-sm text-muted">{t('notifications.rulesEmpty')}</p>
      ) : (
        <ul aria-label={t('notifications.rulesList')} className="flex flex-col gap-1">
          {rules.map(({ id, name, regex, caseSensitive }) => (
            <li key={id} className="flex items-center gap-2">
              <span className="max-w-1/3 truncate">{name}</span>
              <code className="min-w-0 truncate rounded-sm bg-hover px-1.5 py-0.5 font-mono text-sm whitespace-pre">
                {regex}
              </code>
              {caseSensitive && <span className="shrink-0 text-sm text-muted">{t('notifications.ruleCaseOn')}</span>}
              <Button
                size="sm"
                variant="text"
                aria-label={t('notifications.ruleRemove', { name })}
                onClick={() => void remove(id)}
                className="ml-auto"
              >
                {t('common:actions.delete')}
              </Button>
            </li>
          ))}
        </ul>
      )}
      <NewNotificationRule rules={rules} onAdd={add} />
      <RowError settingKey={row.settingKey} />
    </div>
  )
}

interface NewNotificationRuleProps {
  rules: readonly NotificationRule[]
  /** Resolves to whether it was saved. */
  onAdd: (rule: NotificationRule) => Promise<boolean>
}

/**
 * Holds the draft of a rule and hands it to onAdd once name and pattern pass. The current rules
 * are needed to detect duplicates and a full list.
 */
function NewNotificationRule({ rules, onAdd }: NewNotificationRuleProps) {
  const { t } = useTranslation(['settings', 'common'])
  const form = useForm({
    values: { name: '', regex: '', caseSensitive: false },
    // Both fields are checked on each run, so a missing name and a bad pattern can be reported
    // together. A field without a problem yields false or undefined instead of a text.
    validate(draft) {
      const problem = patternProblem(draft, rules)
      return {
        name: isBlank(draft.name) && t('notifications.ruleError.name'),
        regex: problem && t(`notifications.ruleError.${problem}`),
      }
    },
    async submit({ name, regex, caseSensitive }) {
      // The id is made only at this point, so a draft has none. The name is trimmed but the
      // pattern is kept as typed, because spaces in it can be part of the match. Spreading false
      // adds nothing, so caseSensitive is stored only when it is true.
      const rule = { id: newId(), name: name.trim(), regex, ...(caseSensitive && { caseSensitive }) }
      // Clears the whole draft, including the checkbox, but only if the rule was saved.
      if (await onAdd(rule)) form.reset()
    },
  })
  const { value: caseSensitive, onValueChange: setCaseSensitive } = form.bind('caseSensitive')
  return (
    <Form onSubmit={() => form.submit()} className="pt-1">
      <Fields busy={form.isBusy} className="flex flex-col gap-2.5">
        <div className="grid grid-cols-2 gap-3 @max-lg/settings:grid-cols-1">
          <TextField
            label={t('notifications.ruleName')}
            help="settings.notifications.ruleName"
            placeholder={t('notifications.ruleNamePlaceholder')}
            maxLength={NOTIFICATION_RULE_NAME_MAX}
            {...form.field('name')}
          />
          <TextField
            label={t('notifications.rulePattern')}
            help="settings.notifications.rulePattern"
            placeholder={t('notifications.rulePatternPlaceholder')}
            spellCheck={false}
            className="font-mono"
            {...form.field('regex')}
          />
        </div>
        <div className="flex flex-wrap items-center justify-between gap-3">
          <Checkbox
            label={t('notifications.ruleCase')}
            help="settings.notifications.ruleCase"
            checked={caseSensitive}
            onCheckedChange={setCaseSensitive}
          />
          <Button type="submit" busy={form.isBusy}>
            {t('common:actions.add')}
          </Button>
        </div>
      </Fields>
    </Form>
  )
}

/**
 * Returns a code for the first problem, which the caller turns into a text under
 * notifications.ruleError, so each code needs a translation there. The pattern itself comes first,
 * then duplicates, then the limit; a broken pattern in a full list is therefore reported as
 * broken, not as 'full'.
 */
function patternProblem(
  { regex, caseSensitive }: { regex: string; caseSensitive: boolean },
  rules: readonly NotificationRule[],
): SafeRegexProblem | 'duplicate' | 'full' | undefined {
  const compiled = compileSafeRegex(regex, { caseSensitive })
  if (!compiled.ok) return compiled.problem
  // Stored rules omit the flag when it is off, so a missing one is read as false. The same pattern
  // may exist twice if only one of the two is case-sensitive.
  const isSame = (rule: NotificationRule) => rule.regex === regex && (rule.caseSensitive ?? false) === caseSensitive
  if (rules.some(isSame)) return 'duplicate'
  // With the limit already reached, one more rule is refused; at one below it, the rule still
  // fits.
  return rules.length >= NOTIFICATION_RULES_MAX ? 'full' : undefined
}
