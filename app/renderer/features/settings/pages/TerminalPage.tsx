/*
 * Lays out the terminal settings, from font and cursor to highlighting, background and the local
 * shell. Most rows are bound to a setting by key and need no code of their own. The rest combine a
 * setting with something outside it: the background rows with the current image and theme, the
 * highlighting rows with live samples, and the shell rows with the shells found on this computer.
 * Changes to stored objects are passed as functions of the stored value, so parallel edits don't
 * overwrite each other.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { backgroundDim } from '#core-model/appearance/background'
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
import { SMART_HIGHLIGHT_SETS } from '#core-model/settings/settings-records'
import { invoke, platform } from '../../../bridge.ts'
import { uiLocale } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { Group } from '../../../kit/forms/Group.tsx'
import { RowError } from '../../../kit/forms/RowError.tsx'
import { SwitchRow } from '../../../kit/forms/SwitchRow.tsx'
import { attempt } from '../../../kit/layers/toast.ts'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { useSetting } from '../../../state/settings.ts'
import { isBlank } from '../../../validation/fields.ts'
import { type RuleSetId, highlightSegments } from '../../../workspace/highlight/engine.ts'
import { HIGHLIGHT_SAMPLES } from '../../../workspace/highlight/samples.ts'
import { Segments } from '../../../workspace/highlight/Segments.tsx'
import { shellOf, shellValue, useAreShellsLoading, useLocalShells } from '../../../workspace/local-shells.ts'
import {
  announceBackgroundImage,
  refreshBackgroundImage,
  useBackgroundImage,
} from '../../terminal-background/background.ts'
import { useMinimumContrast, useTerminalTheme } from '../colour/terminal-look.ts'
import { CURSOR_KEY, SCROLLBACK_LINES } from '../presets.ts'
import {
  AdvancedSection,
  ChoiceRow,
  Row,
  SettingChoice,
  SettingStepper,
  SettingSwitch,
  TextFieldRow,
  type TextFieldRowProps,
  useSettingRow,
} from '../rows.tsx'
import { KeywordRules } from './KeywordRules.tsx'

/**
 * Limits for the steppers come from shared constants, so the page can't offer a value outside
 * them. The row for the Option key appears on macOS only.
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
        <BackgroundOpacityRow />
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
        {platform() === 'darwin' && <SettingSwitch settingKey="optionAsMeta" />}
      </AdvancedSection>
    </PageFrame>
  )
}

/**
 * Limited to two keys whose value is plain text, so `save` can take the submitted text directly.
 * The optional `validate` comes in with the props and is spread onto the row.
 */
function TextSetting(props: { settingKey: 'fontFamily' | 'wordSeparators' } & Pick<TextFieldRowProps, 'validate'>) {
  const { row, value, save } = useSettingRow(props.settingKey)
  return <TextFieldRow {...row} {...props} value={value} onSubmit={save} />
}

/**
 * The host lookup is disabled while `autocomplete` is off, but its own value is kept and applies
 * again afterwards.
 */
function BehaviorGroup() {
  const { t } = useTranslation('settings')
  return (
    <Group title={t('groups.behavior')}>
      <SettingSwitch settingKey="autocomplete" />
      <SettingSwitch settingKey="autocompleteHostLookup" disabled={!useSetting('autocomplete')} />
      <SettingChoice
        settingKey="autocompleteTab"
        options={[
          { value: 'suggestions', label: t('terminal.autocompleteTabSuggestions') },
          { value: 'shell', label: t('terminal.autocompleteTabShell') },
        ]}
      />
      <SettingSwitch settingKey="copyOnSelect" />
      <SettingChoice
        settingKey="pasteWarning"
        options={[
          { value: 'multiline', label: t('terminal.pasteWarningMultiline') },
          { value: 'never', label: t('terminal.pasteWarningNever') },
        ]}
      />
      <SettingChoice
        settingKey="rightClick"
        options={[
          { value: 'menu', label: t('terminal.rightClickMenu') },
          { value: 'paste', label: t('terminal.rightClickPaste') },
        ]}
      />
      <SettingChoice
        settingKey="bell"
        options={[
          { value: 'visual', label: t('terminal.bellVisual') },
          { value: 'audible', label: t('terminal.bellAudible') },
          { value: 'none', label: t('terminal.bellNone') },
        ]}
      />
      <SettingChoice
        settingKey="terminal.connectScreen"
        options={[
          { value: 'always', label: t('terminal.connectScreenAlways') },
          { value: 'slow', label: t('terminal.connectScreenSlow') },
          { value: 'never', label: t('terminal.connectScreenNever') },
        ]}
      />
      <SettingChoice
        settingKey="terminal.connectPace"
        options={[
          { value: 'full', label: t('terminal.connectPaceFull') },
          { value: 'quick', label: t('terminal.connectPaceQuick') },
          { value: 'off', label: t('terminal.connectPaceOff') },
        ]}
      />
      <SettingChoice
        settingKey="terminal.localEcho"
        options={[
          { value: 'off', label: t('terminal.localEchoOff') },
          { value: 'auto', label: t('terminal.localEchoAuto') },
          { value: 'always', label: t('terminal.localEchoAlways') },
        ]}
      />
      <SettingChoice settingKey="scrollback" {...SCROLLBACK_LINES(t)} />
    </Group>
  )
}

/**
 * The image is no ordinary setting: it is chosen and cleared through calls of its own, and each
 * success is announced so that other users of the image learn of it.
 */
function BackgroundImageRow() {
  const { t } = useTranslation('settings')
  const { image } = useBackgroundImage()
  const [isBusy, setBusy] = useState(false)
  // The reason why the last chosen image was not accepted. It stays until an image is set or
  // removed.
  const [refusal, setRefusal] = useState<string>()
  // `void` makes the effect return undefined, since React would take any other return value for a
  // cleanup function.
  useEffect(() => void refreshBackgroundImage(), [])

  async function choose() {
    setBusy(true)
    // `finally` ends the busy state when the call fails too. The error still goes on to `attempt`,
    // which wraps this function at the button.
    const answer = await invoke('terminalBackground.choose').finally(() => setBusy(false))
    if (answer.status === 'refused') setRefusal(t(`terminal.backgroundRefused_${answer.reason}`))
    // Any status other than `refused` and `set` changes nothing, so the image and an earlier
    // refusal stay as they are.
    if (answer.status === 'set') await changed()
  }

  // Shared by choosing and removing. Returns the promise, so that `attempt` also covers a failure
  // while announcing.
  function changed() {
    setRefusal(undefined)
    return announceBackgroundImage()
  }

  return (
    <Row
      settingKey="terminalBackground"
      label={t('terminal.backgroundImage')}
      help="settings.terminalBackground"
      description={!image && t('terminal.backgroundNone')}
    >
      <div className="flex items-center gap-2">
        {image && (
          <img
            src={image.dataUrl}
            alt={t('terminal.backgroundPreview', { width: image.width, height: image.height })}
            className="h-9 w-14 rounded-md border object-cover"
          />
        )}
        <Button busy={isBusy} onClick={() => void attempt(choose)}>
          {t('terminal.backgroundChoose')}
        </Button>
        <Button
          variant="text"
          disabled={!image}
          onClick={() => void attempt(() => invoke('terminalBackground.clear').then(changed))}
        >
          {t('terminal.backgroundRemove')}
        </Button>
      </div>
      {refusal && (
        <ErrorText small className="w-full">
          {refusal}
        </ErrorText>
      )}
    </Row>
  )
}

/**
 * Lets the person set the opacity and says so when the theme allows less of the image than they
 * asked for.
 */
function BackgroundOpacityRow() {
  const { t } = useTranslation('settings')
  const { image } = useBackgroundImage()
  const theme = useTerminalTheme()
  const wanted = useSetting('terminal.backgroundOpacity')
  // The setting is in percent while `backgroundDim` works with fractions. A wanted 60 is passed as
  // 0.6, and an `imageWeight` of 0.45 gives 45, which is then reported as the visible share.
  const visible = Math.round(backgroundDim(theme, wanted / 100).imageWeight * 100)
  // The note needs an image and a visible share below the wanted one. Both are whole percentages
  // at that point, so a difference lost in rounding causes no note. At 0 the text says that the
  // image is hidden, instead of naming a percentage.
  return (
    <SettingStepper
      settingKey="terminal.backgroundOpacity"
      min={BACKGROUND_OPACITY_MIN * 100}
      max={100}
      step={5}
      format={(value) => t('terminal.percent', { value })}
      description={
        image &&
        visible < wanted &&
        (visible === 0 ? t('terminal.backgroundHidden') : t('terminal.backgroundDimmed', { value: visible }))
      }
    />
  )
}

/**
 * One switch for the whole feature, and below it one per rule set. The setting stores the sets
 * that are off, so a set it doesn't mention is on.
 */
function SmartHighlightRows() {
  const { t } = useTranslation('settings')
  const { row, value, save } = useSettingRow('smartHighlight')

  const switchSet = (id: RuleSetId, isOn: boolean) =>
    save((stored) => {
      // The id is taken out first in both cases, so switching a set off twice can't list it twice.
      // With `off` holding A and B, switching A on leaves B, and switching B off again gives A and
      // B once each.
      const others = stored.off.filter((other) => other !== id)
      return { ...stored, off: isOn ? others : [...others, id] }
    })

  // The rows for the sets disappear while the feature is off. Only `enabled` is changed by the
  // main switch, so the choice of sets is still there when it is turned on again.
  return (
    <>
      <SwitchRow
        {...row}
        description={t('terminal.smartHighlightDesc')}
        value={value.enabled}
        onValueChange={(enabled) => void save((stored) => ({ ...stored, enabled }))}
      />
      {value.enabled && (
        <div className="divide-y pl-4">
          {SMART_HIGHLIGHT_SETS.map((id) => (
            <SwitchRow
              key={id}
              label={t(`terminal.smartSets.${id}`)}
              help={`settings.smartSet.${id}`}
              description={<SetSample id={id} isOn={!value.off.includes(id)} />}
              value={!value.off.includes(id)}
              onValueChange={(isOn) => void switchSet(id, isOn)}
            />
          ))}
        </div>
      )}
    </>
  )
}

/** Sample lines that are coloured by this rule set only. */
function SetSample({ id, isOn }: { id: RuleSetId; isOn: boolean }) {
  // The label names the rule set, because the sample is exposed as an image and its lines are not
  // read out.
  const { t } = useTranslation('settings')
  const theme = useTerminalTheme()
  // Turns off every other set and passes no keyword rules, so any colour in the sample comes from
  // this set. With `isOn` false the smart rules are off altogether, and the same lines show how
  // the terminal looks without them.
  const config = { smart: isOn, off: SMART_HIGHLIGHT_SETS.filter((other) => other !== id), rules: [] }
  return (
    <span
      role="img"
      aria-label={t('terminal.smartSampleLabel', { name: t(`terminal.smartSets.${id}`) })}
      style={{ backgroundColor: theme.background, color: theme.foreground }}
      className="mt-0.5 block max-w-sm rounded-md border px-2 py-1 font-mono text-xs"
    >
      <Segments lines={highlightSegments(HIGHLIGHT_SAMPLES[id], config, theme, useMinimumContrast())} />
    </span>
  )
}

/** Only used in the picker, never stored. */
const DEFAULT_SHELL = 'default'
/**
 * Marks the option that opens the field for a path. `choose` keeps it from being saved.
 */
const CUSTOM_SHELL = 'custom'

/**
 * Offers the shells found on this computer, and a free path for others. The picker, the path field
 * or both are shown, and all of them write to one setting, in which null stands for the default
 * shell.
 */
function LocalShellRows() {
  const { t } = useTranslation('settings')
  // `settingKey` is separated from the rest of the row because the wrapper and the error line
  // below use it. Spreading it into the rows as well would attach the setting to them a second
  // time.
  const {
    row: { settingKey, ...row },
    value: stored,
    save,
  } = useSettingRow('localShellPath')
  const shells = useLocalShells()
  const isLoading = useAreShellsLoading()
  // Needed because picking the custom option stores nothing yet, so the stored value alone can't
  // tell that the path field should be open.
  const [isCustomPicked, setCustomPicked] = useState(false)
  const storedShell = shellOf(stored ?? undefined, shells)
  // Custom applies if it was just picked, or if a stored path matches none of the shells. The
  // second case waits for loading to finish, since until then a listed shell would also seem
  // unknown and the path field would flash up.
  const isCustom = isCustomPicked || (Boolean(stored) && !storedShell && !isLoading)
  // Undefined while no shell is marked as the default, in which case the option gets the general
  // label.
  const defaultName = shells.find((shell) => shell.isDefault)?.name
  // One control from the start, so that it keeps the focus when the shells have been found.
  const hasChoice = shells.length > 0 || isLoading

  // Picking the custom option only opens the path field and leaves the stored shell in force until
  // a path is submitted. Any other pick closes the field and is saved, with the default stored as
  // null.
  function choose(value: string) {
    setCustomPicked(value === CUSTOM_SHELL)
    if (value !== CUSTOM_SHELL) void save(value === DEFAULT_SHELL ? null : value)
  }

  // Closing the file dialog without a choice keeps the stored path.
  async function browse() {
    const path = await pickPath({ title: row.label })
    if (path) await save(path)
  }

  // The picker shows the custom option first, then the matching shell, then the raw stored value
  // while shells are loading, then the default. The custom option is withheld during loading. If
  // loading ends with no shells, the picker goes and the path field takes over the setting's own
  // label and help; beside the picker it has a label of its own. A blank path is saved as null,
  // which means the default again.
  return (
    // The id is on a wrapper, so that the search finds the setting whichever row is inside, and before the shells are
    // loaded.
    <div id={`setting-${settingKey}`}>
      {hasChoice && (
        <ChoiceRow
          {...row}
          value={
            isCustom
              ? CUSTOM_SHELL
              : storedShell
                ? shellValue(storedShell, shells)
                : (isLoading && stored) || DEFAULT_SHELL
          }
          options={[
            {
              value: DEFAULT_SHELL,
              label: defaultName
                ? t('terminal.localShellDefaultNamed', { name: defaultName })
                : t('terminal.localShellPathDefault'),
            },
            ...shells.map((shell) => ({ value: shellValue(shell, shells), label: shell.name })),
            ...(isLoading ? [] : [{ value: CUSTOM_SHELL, label: t('terminal.localShellCustom') }]),
          ]}
          onChange={choose}
        />
      )}
      {(isCustom || !hasChoice) && (
        <TextFieldRow
          {...(hasChoice ? { label: t('terminal.localShellCustomPath'), help: 'settings.localShellCustom' } : row)}
          value={stored ?? ''}
          placeholder={t('terminal.localShellPathDefault')}
          onSubmit={(text) => save(isBlank(text) ? null : text)}
          action={<Button onClick={() => void browse()}>{t('terminal.browse')}</Button>}
        />
      )}
      <div className="flex flex-col gap-1 px-3 pb-2 empty:hidden">
        <RowError settingKey={settingKey} />
      </div>
    </div>
  )
}
