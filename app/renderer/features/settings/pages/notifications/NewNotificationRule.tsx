/*
 * A small form that checks and adds one notification rule. The inputs edit a single draft, and
 * submitting runs problemOf on it: a problem is shown and the draft stays, otherwise the fields
 * are cleared at once and the rule goes to onAdd. If that resolves to false, the draft comes back.
 * The parent owns the list of rules, which is used here to find duplicates and check the limit.
 */
import { type SyntheticEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newId } from '#core-model/ids'
import {
  NOTIFICATION_RULE_NAME_MAX,
  NOTIFICATION_RULES_MAX,
  type NotificationRule,
} from '#core-model/notifications/notifications'
import { compileSafeRegex, type SafeRegexProblem } from '#core-model/text/safe-regex'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { isBlank } from '../../../../validation/fields.ts'

/**
 * Each value is also the last part of a notifications.ruleError text key, so a new problem needs a
 * text. Everything except 'name' marks the pattern field as invalid, including 'full'.
 */
type Problem = SafeRegexProblem | 'name' | 'duplicate' | 'full'

/**
 * Shared as one object on purpose: submit compares the draft with it by identity. A fresh object
 * with the same empty values would not count as untouched.
 */
const EMPTY = { name: '', regex: '', caseSensitive: false }

export interface NewNotificationRuleProps {
  rules: readonly NotificationRule[]
  /** Resolves to whether it was saved. */
  onAdd: (rule: NotificationRule) => Promise<boolean>
}

export function NewNotificationRule({ rules, onAdd }: NewNotificationRuleProps) {
  const { t } = useTranslation(['settings', 'common'])
  const id = useId()
  const [draft, setDraft] = useState(EMPTY)
  const [problem, setProblem] = useState<Problem>()

  // Merges into the latest draft, so changing one field keeps the others. The problem is dropped
  // because it described the text before this edit.
  function edit(change: Partial<typeof EMPTY>) {
    setDraft((before) => ({ ...before, ...change }))
    setProblem(undefined)
  }

  async function submit(event: SyntheticEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    const found = problemOf(draft, rules)
    // Also set when nothing was found, which removes an earlier message.
    setProblem(found)
    if (found) return
    // Cleared before the save is awaited, so the next rule can be typed meanwhile. The constant
    // draft of this render still holds the submitted values for the lines below.
    setDraft(EMPTY)
    const { name, regex, caseSensitive } = draft
    // Spreading false adds nothing, so caseSensitive is present only when true. The name is
    // trimmed, but the pattern is kept as typed because spaces in it can matter for matching.
    const rule = { id: newId(), name: name.trim(), regex, ...(caseSensitive && { caseSensitive }) }
    // Restores the text after an error, unless something else was typed meanwhile.
    if (!(await onAdd(rule))) setDraft((since) => (since === EMPTY ? draft : since))
  }

  return (
    <form onSubmit={(event) => void submit(event)} className="flex flex-col gap-2.5 pt-1">
      <div className="grid grid-cols-2 gap-3 @max-lg/settings:grid-cols-1">
        <Field label={t('notifications.ruleName')} htmlFor={`${id}-name`} help="settings.notifications.ruleName">
          <Input
            id={`${id}-name`}
            autoComplete="off"
            placeholder={t('notifications.ruleNamePlaceholder')}
            maxLength={NOTIFICATION_RULE_NAME_MAX}
            invalid={problem === 'name'}
            value={draft.name}
            onChange={({ target }) => edit({ name: target.value })}
          />
        </Field>
        <Field
          label={t('notifications.rulePattern')}
          htmlFor={`${id}-pattern`}
          help="settings.notifications.rulePattern"
        >
          <Input
            id={`${id}-pattern`}
            autoComplete="off"
            spellCheck={false}
            placeholder={t('notifications.rulePatternPlaceholder')}
            invalid={problem !== undefined && problem !== 'name'}
            value={draft.regex}
            onChange={({ target }) => edit({ regex: target.value })}
            className="font-mono"
          />
        </Field>
      </div>
      <div className="flex items-center justify-between gap-3">
        <Checkbox
          label={t('notifications.ruleCase')}
          help="settings.notifications.ruleCase"
          checked={draft.caseSensitive}
          onCheckedChange={(caseSensitive) => edit({ caseSensitive })}
        />
        <Button type="submit">{t('common:actions.add')}</Button>
      </div>
      {problem && <ErrorText small>{t(`notifications.ruleError.${problem}`)}</ErrorText>}
    </form>
  )
}

/**
 * Returns the first problem found, or undefined if the rule can be added. The pattern comes first,
 * so an empty form complains about the pattern and not about the name.
 */
function problemOf(
  { name, regex, caseSensitive }: typeof EMPTY,
  rules: readonly NotificationRule[],
): Problem | undefined {
  const compiled = compileSafeRegex(regex, { caseSensitive })
  if (!compiled.ok) return compiled.problem
  if (isBlank(name)) return 'name'
  // A missing caseSensitive counts as false, in line with how submit leaves it out. 'error'
  // therefore duplicates a stored 'error' without the flag, but not one that has it set to true.
  const isSame = (rule: NotificationRule) => rule.regex === regex && (rule.caseSensitive ?? false) === caseSensitive
  if (rules.some(isSame)) return 'duplicate'
  // At the limit itself there is no room left, hence >= and not >.
  return rules.length >= NOTIFICATION_RULES_MAX ? 'full' : undefined
}
