/*
 * Puts together the terminal page of the settings: font, cursor, behaviour, highlighting,
 * background and an advanced section. Simple settings are described right here by their key,
 * limits and format, and the rows read and save them on their own. Settings that need more than
 * one control or some logic have components of their own, which are only placed here. Limits come
 * from the core model, so the page holds no second copy of them.
 */
import { useTranslation } from 'react-i18next'
import { BACKGROUND_BLUR_MAX, BACKGROUND_OPACITY_MIN } from '#core-model/appearance/background-limits'
import {
  FONT_SIZE_MAX,
  FONT_SIZE_MIN,
  LINE_HEIGHT_MAX,
  LINE_HEIGHT_MIN,
  formatFontSize,
} from '#core-model/appearance/fonts'
import { TermType } from '#core-model/base'
import { formatDecimal } from '#core-model/i18n/messages'
import { uiLocale } from '../../../../i18n/i18n.ts'
import { Group } from '../../../../kit/forms/Group.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { isBlank } from '../../../../validation/fields.ts'
import { CURSOR_KEY } from '../../presets.ts'
import { AdvancedSection } from '../../rows/AdvancedSection.tsx'
import { SettingChoice, SettingStepper, SettingSwitch, useSettingRow } from '../../rows/SettingRows.tsx'
import { TextFieldRow, type TextFieldRowProps } from '../../rows/TextFieldRow.tsx'
import { BackgroundImageRow } from './BackgroundImageRow.tsx'
import { BehaviorGroup } from './BehaviorGroup.tsx'
import { KeywordRules } from './KeywordRules.tsx'
import { LocalShellRows } from './LocalShellRows.tsx'
import { SmartHighlightRows } from './SmartHighlightRows.tsx'

/**
 * The lower limit of the opacity is a fraction, but the stepper works in percent, hence the factor
 * of 100: a limit of 0.3 would become 30. Line height moves in steps of 0.1 and is therefore shown
 * with one decimal, in the notation of the interface language. The locale is read each time a
 * value is formatted. Terminal types are shown untranslated, because the label is the value
 * itself.
 */
export function TerminalPage() {
  const { t } = useTranslation('settings')
  return (
    <PageFrame title={t('categories.terminal')}>
      <Group title={t('groups.font')}>
        <TextSetting
          settingKey="fontFamily"
          validate={(text) => (isBlank(text) ? t('terminal.fontFamilyRequired') : undefined)}
        />
        <SettingStepper settingKey="fontSize" min={FONT_SIZE_MIN} max={FONT_SIZE_MAX} format={formatFontSize} />
        <SettingStepper
          settingKey="lineHeight"
          min={LINE_HEIGHT_MIN}
          max={LINE_HEIGHT_MAX}
          step={0.1}
          format={(height) => formatDecimal(height, 1, uiLocale())}
        />
        <SettingSwitch settingKey="boldText" />
        <SettingSwitch settingKey="boldIsBright" />
      </Group>
      <Group title={t('groups.cursor')}>
        <SettingChoice
          settingKey="cursorStyle"
          options={(['block', 'underline', 'bar'] as const).map((value) => ({ value, label: t(CURSOR_KEY[value]) }))}
        />
        <SettingSwitch settingKey="cursorBlink" />
      </Group>
      <BehaviorGroup />
      <Group title={t('groups.highlighting')}>
        <SmartHighlightRows />
        <KeywordRules />
      </Group>
      <Group title={t('groups.background')}>
        <BackgroundImageRow />
        <SettingStepper
          settingKey="terminal.backgroundOpacity"
          min={BACKGROUND_OPACITY_MIN * 100}
          max={100}
          step={5}
          format={(value) => t('terminal.percent', { value })}
        />
        <SettingStepper
          settingKey="terminal.backgroundBlur"
          min={0}
          max={BACKGROUND_BLUR_MAX}
          format={(blur) => `${blur} px`}
        />
        <SettingSwitch settingKey="terminal.backgroundInBackups" />
      </Group>
      <AdvancedSection category="terminal">
        <SettingChoice
          settingKey="defaultTermType"
          options={TermType.options.map((value) => ({ value, label: value }))}
        />
        <TextSetting settingKey="wordSeparators" />
        <SettingSwitch settingKey="ligatures" />
        <LocalShellRows />
        <SettingSwitch settingKey="optionAsMeta" />
      </AdvancedSection>
    </PageFrame>
  )
}

/**
 * A text row for a setting whose value is a plain string. The union of keys limits it to those
 * two, so `value` can go into the field without conversion. `validate` is optional: the font
 * family uses it to refuse blank text, while the word separators go without a check.
 */
function TextSetting(props: { settingKey: 'fontFamily' | 'wordSeparators' } & Pick<TextFieldRowProps, 'validate'>) {
  const { row, value, save } = useSettingRow(props.settingKey)
  // `save` receives the submitted text directly here, not an editing function as in the rows that
  // change part of a record. `props` comes after `row`, so it wins where both have the same name.
  return <TextFieldRow {...row} {...props} value={value} onSubmit={save} />
}
