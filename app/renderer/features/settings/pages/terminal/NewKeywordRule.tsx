/*
 * A form that adds one keyword rule, made of a regular expression and a colour. On submit,
 * `patternProblem` checks the text against the syntax, the highlighter's limits and the existing
 * rules, and only a pattern without a problem goes to `onAdd`. The parent owns the list and does
 * the saving, while the text, the colour and the error are local to the form.
 */
import type { TFunction } from 'i18next'
import { type SyntheticEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import type { KeywordHighlightRule } from '#core-model/settings/settings-records'
import { unsafeRegexShape } from '#core-model/text/safe-regex'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { isBlank } from '../../../../validation/fields.ts'
import { MAX_USER_RULES } from '../../../../workspace/highlight/engine.ts'
import { ColorSwatches } from '../../colour/ColorSwatches.tsx'

/**
 * The name selects the translated label. The hex value is both the swatch's id and the colour that
 * is saved with the rule.
 */
const KEYWORD_SWATCHES = [
  ['red', '#f25f5c'],
  ['orange', '#f7a14a'],
  ['yellow', '#f2d24b'],
  ['green', '#58c47c'],
  ['cyan', '#4cc6d6'],
  ['blue', '#5b9cf5'],
  ['magenta', '#d077e8'],
] as const

/**
 * `rules` serves only for the duplicate check and the limit. The form never changes the list
 * itself.
 */
export interface NewKeywordRuleProps {
  rules: KeywordHighlightRule[]
  /** Resolves to whether it was saved. */
  onAdd: (rule: KeywordHighlightRule) => Promise<boolean>
}

export function NewKeywordRule({ rules, onAdd }: NewKeywordRuleProps) {
  const { t } = useTranslation('settings')
  const [regex, setRegex] = useState('')
  // Starts with the first swatch, so a rule has a colour even if the user never picks one.
  const [color, setColor] = useState<string>(KEYWORD_SWATCHES[0][1])
  const [error, setError] = useState<string>()

  async function submit(event: SyntheticEvent) {
    // Without this the browser would submit the form itself and load the page again.
    event.preventDefault()
    const problem = patternProblem(t, regex, rules)
    // Set even when there is no problem, which removes the message of an earlier attempt.
    setError(problem)
    if (problem) return
    setRegex('')
    if (!(await onAdd({ regex, color }))) setRegex((typedSince) => typedSince || regex)
  }

  return (
    <form {...helpScope} onSubmit={(event) => void submit(event)} className="flex flex-wrap items-center gap-2">
      <div className="flex min-w-48 flex-1 items-center gap-2">
        <InfoTip help="settings.keywordPattern" label={t('keywords.pattern')} />
        <Input
          aria-label={t('keywords.pattern')}
          placeholder={t('keywords.patternPlaceholder')}
          autoComplete="off"
          invalid={Boolean(error)}
          value={regex}
          onChange={({ target }) => {
            setRegex(target.value)
            // The message belongs to the text that was submitted, so it goes away with the first
            // edit. The new text is not checked before the next submit.
            setError(undefined)
          }}
          className="font-mono"
        />
      </div>
      <ColorSwatches
        label={t('keywords.color')}
        options={KEYWORD_SWATCHES.map(([name, hex]) => ({ id: hex, color: hex, label: t(`keywords.swatch.${name}`) }))}
        selectedId={color}
        onChange={(swatch) => setColor(swatch.color)}
      />
      <Button type="submit" disabled={rules.length >= MAX_USER_RULES}>
        {t('actions.add', { ns: 'common' })}
      </Button>
      {error && (
        <ErrorText small className="w-full">
          {error}
        </ErrorText>
      )}
    </form>
  )
}

/**
 * Returns the translated text of the first problem, or undefined if the pattern can be added. The
 * order matters: "(" has to fail at the syntax check before its shape is examined, while "(a+)+$"
 * compiles and is stopped only by its shape.
 */
function patternProblem(t: TFunction<'settings'>, regex: string, rules: KeywordHighlightRule[]): string | undefined {
  // Needs its own check, because blank text is a valid regular expression and would compile.
  if (isBlank(regex)) return t('keywords.errorEmpty')
  try {
    // Compiled only to see whether it throws. The result is not used.
    new RegExp(regex, 'gi')
  } catch (error) {
    // Our text starts with the same words as the engine's message.
    return t('keywords.errorInvalid', { message: messageOf(error).replace(/^Invalid regular expression: /, '') })
  }
  // The highlighter would skip such a pattern, because one long line could block the window.
  const shape = unsafeRegexShape(regex)
  // The shape is the last part of a translation key that belongs to the notification rules, so a
  // new shape needs a text there.
  if (shape) return t(`notifications.ruleError.${shape}`)
  // The comparison is exact, so "error" and "Error" count as two different rules.
  return rules.some((rule) => rule.regex === regex) ? t('keywords.errorDuplicate') : undefined
}
