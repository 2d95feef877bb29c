/*
 * Validates whole forms by running the field validators over their values and keeping only the
 * errors. Each function returns an object keyed by field, and an empty one means the form can be
 * saved. The wake and knock settings have validators of their own, whose results validateHostForm
 * spreads into its own. Because those results are already filtered, spreading them adds errors and
 * nothing else.
 */
import { isValidHostAddress } from '#core-model/hosts/host-address'
import { KNOCK_DELAY_MAX_MS, parseKnockSequence } from '#core-model/hosts/knock'
import { MAX_SCRIPT_LENGTH } from '#core-model/snippets/snippets'
import { isTmuxSessionName } from '#core-model/hosts/tmux'
import { MAC_RE, WAKE_WAIT_MAX_SEC, WAKE_WAIT_MIN_SEC } from '#core-model/hosts/wake'
import {
  MAX_NAME_LENGTH,
  errorIf,
  isBlank,
  isWholeNumber,
  onlyErrors,
  validateBaudText,
  validateHostAddress,
  validateName,
  validatePortText,
} from './fields.ts'

export type FormMode = 'form' | 'wizard'

export interface WakeFields {
  wakeMac?: string
  wakeAddress?: string
  wakePortText?: string
  wakeWaitText?: string
}

export interface KnockFields {
  knockSequence?: string
  knockDelayText?: string
}

export interface HostForm extends WakeFields, KnockFields {
  label: string
  address: string
  portText: string
  username: string
  /** Only validated when a proxy is selected. */
  proxyHost?: string | null
  tmuxSession?: string
}

export interface KeyImportForm {
  label: string
  hasKeyData: boolean
  /** A translated message. */
  parseError?: string | null
  encrypted: boolean
  passphrase: string
}

/**
 * A username may be empty but not begin or end with spaces. For the proxy, null or undefined means
 * none is selected and skips the check, while an empty string means one is selected without an
 * address, which is an error.
 */
export function validateHostForm(form: HostForm) {
  const { label, address, portText, username, proxyHost, tmuxSession = '' } = form
  return onlyErrors({
    label: validateName(label),
    address: validateHostAddress(address),
    port: validatePortText(portText, true),
    username: errorIf(username !== username.trim(), 'forms:errors.usernameInvalid'),
    proxyHost:
      typeof proxyHost === 'string' ? validateHostAddress(proxyHost, 'forms:errors.proxyHostRequired') : undefined,
    tmuxSession: errorIf(tmuxSession !== '' && !isTmuxSessionName(tmuxSession), 'forms:errors.tmuxSessionInvalid'),
    ...validateWakeFields(form),
    ...validateKnockFields(form),
  })
}

/**
 * Every value is optional and defaults to an empty text. Address and MAC are trimmed before the
 * format test but skipped only when truly empty, so a single space as MAC is reported as invalid.
 */
export function validateWakeFields({
  wakeMac = '',
  wakeAddress = '',
  wakePortText = '',
  wakeWaitText = '',
}: WakeFields) {
  // A blank wait is allowed and leaves the field unset; otherwise it must be a whole number within
  // both limits.
  const isWait = isBlank(wakeWaitText) || isWholeNumber(wakeWaitText, WAKE_WAIT_MIN_SEC, WAKE_WAIT_MAX_SEC)
  return onlyErrors({
    wakeMac: errorIf(wakeMac !== '' && !MAC_RE.test(wakeMac.trim()), 'forms:errors.macInvalid'),
    wakeAddress: errorIf(wakeAddress !== '' && !isValidHostAddress(wakeAddress.trim()), 'forms:errors.addressInvalid'),
    wakePort: validatePortText(wakePortText, true),
    wakeWaitSec: errorIf(!isWait, 'forms:errors.wakeWaitRange'),
  })
}

export function validateKnockFields({ knockSequence = '', knockDelayText = '' }: KnockFields) {
  // Zero is a valid delay, so "0" passes just as a blank text does. The upper limit is inclusive.
  const isDelay = isBlank(knockDelayText) || isWholeNumber(knockDelayText, 0, KNOCK_DELAY_MAX_MS)
  return onlyErrors({
    knockSequence: errorIf(!isBlank(knockSequence) && !parseKnockSequence(knockSequence), 'forms:errors.knockInvalid'),
    knockDelayMs: errorIf(!isDelay, 'forms:errors.knockDelayRange'),
  })
}

/**
 * The script's length is counted as typed, including leading and trailing whitespace, but a script
 * of whitespace alone is reported as missing.
 */
export function validateSnippetForm({ name, script }: { name: string; script: string }) {
  return onlyErrors({
    name: validateName(name, 'forms:errors.snippetNameRequired'),
    script: isBlank(script)
      ? 'forms:errors.scriptRequired'
      : errorIf(script.length > MAX_SCRIPT_LENGTH, 'forms:errors.scriptTooLong'),
  })
}

/**
 * The label may be empty here and is only limited in length. A parse error matters only if there
 * is key data, and it is passed through as finished text, unlike the other errors, which are text
 * keys.
 */
export function validateKeyImport({ label, hasKeyData, parseError, encrypted, passphrase }: KeyImportForm) {
  return onlyErrors({
    label: errorIf(label.length > MAX_NAME_LENGTH, 'forms:errors.nameTooLong'),
    key: hasKeyData ? parseError || undefined : 'forms:errors.keyRequired',
    passphrase: errorIf(encrypted && passphrase === '', 'forms:errors.passphraseRequired'),
  })
}

export function validateKeyGenerate({ label }: { label: string }) {
  return onlyErrors({ label: validateName(label) })
}

/**
 * A device that is null, undefined or an empty string is refused. The baud rate is checked
 * independently, so both errors can appear together.
 */
export function validateSerialForm({ deviceId, baudText }: { deviceId?: string | null; baudText: string }) {
  return onlyErrors({ device: errorIf(!deviceId, 'forms:errors.deviceRequired'), baud: validateBaudText(baudText) })
}

/**
 * An explicit setting wins. Without one, "desktop" gets the single form and every other platform
 * string the wizard.
 */
export function resolveFormMode(setting: FormMode | undefined, platform: string): FormMode {
  return setting ?? (platform === 'desktop' ? 'form' : 'wizard')
}
