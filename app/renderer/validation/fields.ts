/*
 * Checks single form fields as typed and returns either the text key of an error or undefined. The
 * validators share one pattern: a blank value is handled first, as "required" or as acceptable
 * when optional, and only then is the format tested through errorIf. Form-level code collects
 * these results in an object and passes it through onlyErrors, so that an empty object stands for
 * a valid form. Nothing here changes the text, so whoever saves it has to trim and convert it.
 */
import { MIN_PASSWORD_LENGTH } from '#core-model/account/account-password'
import { EMAIL_RE } from '#core-model/account/email'
import { MAX_BAUD, MIN_BAUD } from '#core-model/connect/baud'
import { isValidHostAddress } from '#core-model/hosts/host-address'
import { SSO_ORGANIZATION_RE } from '#core-model/files/names'
import type { TextKey } from '../i18n/keys.ts'

/** The text key of a validation error, or undefined for valid text. The main process validates again. */
export type FieldError = ErrorKey | undefined
type ErrorKey = Extract<TextKey<'forms' | 'forwarding'>, `${string}:errors.${string}`>

export const MAX_NAME_LENGTH = 256

/**
 * The length is measured with surrounding spaces: 256 letters pass, but the same letters plus one
 * trailing space are too long. 300 spaces are blank and so give the required error instead.
 */
export function validateName(value: string, requiredKey: ErrorKey = 'forms:errors.nameRequired'): FieldError {
  if (isBlank(value)) return requiredKey
  return errorIf(value.length > MAX_NAME_LENGTH, 'forms:errors.nameTooLong')
}

/**
 * The address is tested untrimmed, so "web1 " is invalid. Callers that tolerate surrounding spaces
 * trim before calling.
 */
export function validateHostAddress(value: string, requiredKey: ErrorKey = 'forms:errors.addressRequired'): FieldError {
  if (isBlank(value)) return requiredKey
  return errorIf(!isValidHostAddress(value), 'forms:errors.addressInvalid')
}

/**
 * Trimming happens here because isPortText refuses spaces: " 00022 " is accepted as 22.
 */
export function validatePortText(value: string, optional = false): FieldError {
  if (isBlank(value)) return errorIf(!optional, 'forms:errors.portRequired')
  return errorIf(!isPortText(value.trim()), 'forms:errors.portRange')
}

export function validateBaudText(value: string): FieldError {
  return errorIf(!isWholeNumber(value, MIN_BAUD, MAX_BAUD), 'forms:errors.baudInvalid')
}

export function validateEmail(value: string): FieldError {
  if (isBlank(value)) return 'forms:errors.emailRequired'
  return errorIf(!EMAIL_RE.test(value.trim()), 'forms:errors.emailInvalid')
}

export function validateSsoOrganization(value: string, optional = false): FieldError {
  if (isBlank(value)) return errorIf(!optional, 'forms:errors.organizationRequired')
  return errorIf(!SSO_ORGANIZATION_RE.test(value.trim()), 'forms:errors.organizationInvalid')
}

/** A password may consist of spaces. */
export function validatePasswordPresent(value: string): FieldError {
  return errorIf(value === '', 'forms:errors.passwordRequired')
}

export function validateNewPassword(value: string): FieldError {
  // The length is checked only if the password is present, so an empty one reports a single, more
  // precise error.
  return validatePasswordPresent(value) ?? errorIf(value.length < MIN_PASSWORD_LENGTH, 'forms:errors.passwordShort')
}

export function validatePasswordConfirm(password: string, confirm: string): FieldError {
  if (confirm === '') return 'forms:errors.confirmRequired'
  return errorIf(confirm !== password, 'forms:errors.passwordMismatch')
}

/** Checks only the format: a valid colour may still be unreadable, and then counts as not set. */
export function validateColor(value: string, optional = true): FieldError {
  if (isBlank(value)) return errorIf(!optional, 'forms:errors.colorRequired')
  // Hex colours have three, six or eight digits, so "#abcd" is refused. Inside rgb() only the
  // characters are checked, not the range or count of the numbers: "rgb(300,0,0)" passes, while a
  // slash before the alpha value does not.
  const isColor = /^(?:#(?:[\da-f]{3}|[\da-f]{6}|[\da-f]{8})|rgba?\([\d\s.,%]+\))$/i.test(value.trim())
  return errorIf(!isColor, 'forms:errors.colorInvalid')
}

export const isBlank = (text: string): boolean => text.trim() === ''

/**
 * At most five digits, counting leading zeros: "00022" passes and "000022" does not. The text must
 * already be trimmed.
 */
export const isPortText = (text: string): boolean => /^\d{1,5}$/.test(text) && isWholeNumber(text, 1, 65_535)

/**
 * The digit pattern comes first because Number alone would also accept "", "+22" and "96.0".
 * Surrounding spaces are allowed, since Number ignores them too, and both limits are inclusive.
 */
export function isWholeNumber(text: string, min: number, max: number): boolean {
  return /^\d+$/.test(text.trim()) && Number(text) >= min && Number(text) <= max
}

export const errorIf = (isWrong: boolean, key: ErrorKey): FieldError => (isWrong ? key : undefined)

/** Only the fields with an error. An empty result means that the record can be saved. */
export function onlyErrors<const Checked extends Record<string, string | undefined>>(
  checked: Checked,
): Partial<Checked> {
  // Only undefined is dropped. Removing the keys matters to callers that spread one result over
  // another, where a key holding undefined would erase an earlier error.
  return Object.fromEntries(Object.entries(checked).filter(([, error]) => error !== undefined)) as Partial<Checked>
}
