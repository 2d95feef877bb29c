/*
 * Asks for a serial port and its line settings, then opens a session with them. The form keeps its
 * values as text because selects and text fields work with strings, and connect turns them into
 * the numbers that the session target needs. Port and path stay unset until the person touches
 * them, so the shown port can follow the list of found ports, which loads while the dialog is
 * open. Validation and connect both read through pathOf and baudTextOf, so what is checked is also
 * what is used.
 */
import { useQuery } from '@tanstack/react-query'
import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { SessionTarget } from '#core-model/connect/session-request'
import { invoke, platform } from '../../../bridge.ts'
import type { QueuedProps } from '../../../frame/registry.ts'
import { Select, type SelectProps } from '../../../kit/controls/Select.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { errorTexts } from '../../../validation/error-text.ts'
import { validateSerialForm } from '../../../validation/forms.ts'
import { DEFAULT_SERIAL_LINE } from '../../../workspace/saved-tabs.ts'
import { tabs } from '../../../workspace/tabs.ts'

/**
 * Taken from the session target, so that the choices here cannot drift from what a session
 * accepts.
 */
type Line = Extract<SessionTarget, { serial: unknown }>['serial']

interface SerialForm extends Pick<Line, 'stopBits' | 'parity' | 'flow'> {
  /**
   * Undefined until the person chooses or types: then it is the first port found, or else the system's usual device.
   */
  port?: string
  path?: string
  /**
   * Either one of BAUDS or CUSTOM; in the latter case customSpeed holds the actual rate.
   */
  speed: string
  customSpeed: string
  dataBits: `${Line['dataBits']}`
}

/**
 * The rate and the data bits are turned into text to match the option values of their selects.
 */
const INITIAL: SerialForm = {
  ...DEFAULT_SERIAL_LINE,
  speed: `${DEFAULT_SERIAL_LINE.baud}`,
  customSpeed: '',
  dataBits: `${DEFAULT_SERIAL_LINE.dataBits}`,
}
/**
 * Stands in the port list beside real paths, so it must not equal the path of a port.
 */
const OTHER_PORT = '__other__'
const CUSTOM = 'custom'
const BAUDS = '300 600 1200 2400 4800 9600 14400 19200 38400 57600 115200 230400 460800 921600'.split(' ')
/**
 * Turns the selected text back into a number while keeping the exact type: '8' gives 8, where
 * Number would give any number.
 */
const DATA_BITS = { 5: 5, 6: 6, 7: 7, 8: 8 } as const
/**
 * The first letter becomes part of the label, so 'even' is shown as E followed by its translated
 * name in brackets.
 */
const PARITIES = ['none', 'even', 'odd', 'mark', 'space'] as const
const FLOWS = ['none', 'rtscts', 'xonxoff'] as const

export function SerialDialog({ close }: QueuedProps<'serial'>) {
  const { t } = useTranslation('terminal')
  // Not cached, because ports change when cables are plugged in.
  const list = useQuery({ queryKey: ['serial.list'], queryFn: () => invoke('serial.list'), gcTime: 0, staleTime: 0 })
  // Also empty while the list is loading or after it failed, so the dialog can be used without it.
  const ports = list.data?.ports ?? []
  // A typed or chosen path wins, then the first port found, then a usual device name of the
  // system.
  const pathOf = (values: SerialForm) =>
    values.path ?? ports[0]?.path ?? (platform() === 'win32' ? 'COM1' : '/dev/ttyUSB0')
  const { values, change, bind, check, dialog } = useForm({
    values: INITIAL,
    // The errors come back under the names device and baud, which the checks of the two text
    // fields ask for.
    validate: (form) => errorTexts(validateSerialForm({ deviceId: pathOf(form).trim(), baudText: baudTextOf(form) })),
    submit: connect,
  })
  // With no port found and nothing chosen, this is OTHER_PORT, so the path field appears, filled
  // with COM1 on Windows and /dev/ttyUSB0 elsewhere.
  const port = values.port ?? ports[0]?.path ?? OTHER_PORT
  const path = pathOf(values)

  // Reads the form it is given and not the render's values. The path is trimmed here as it was for
  // validation.
  function connect(form: SerialForm): void {
    const { dataBits, stopBits, parity, flow } = form
    const baud = Number(baudTextOf(form))
    const serial = { path: pathOf(form).trim(), baud, dataBits: DATA_BITS[dataBits], stopBits, parity, flow }
    close()
    tabs.openSession({ protocol: 'serial', target: { serial } })
  }

  // Choosing the other port keeps the current path, so the text field opens with the last port's
  // path ready to edit. Choosing a found port sets port and path to the same value.
  return (
    <FormDialog
      open
      onOpenChange={close}
      title={t('serial.title')}
      description={t('serial.description')}
      submitLabel={t('serial.connect')}
      {...dialog}
    >
      <Choice
        required
        name="port"
        hint={!list.isPending && ports.length === 0 && t('serial.noPorts')}
        value={port}
        onValueChange={(next) => change({ port: next, path: next === OTHER_PORT ? path : next })}
        options={[
          ...ports.map((found) => ({
            value: found.path,
            label: found.name ? `${found.path} (${found.name})` : found.path,
          })),
          { value: OTHER_PORT, label: t('serial.otherPort') },
        ]}
      />
      {port === OTHER_PORT && (
        <TextField
          autoFocus
          required
          label={t('serial.path')}
          help="serial.path"
          hint={t('serial.pathHint')}
          value={path}
          // A list that arrives late must not replace the typed text.
          onValueChange={(text) => change({ port, path: text })}
          {...check('device')}
        />
      )}
      <div className="grid grid-cols-2 gap-x-3 gap-y-4">
        <Choice
          name="baud"
          {...bind('speed')}
          options={[...plain(BAUDS), { value: CUSTOM, label: t('serial.customBaud') }]}
        />
        {values.speed === CUSTOM && (
          <TextField
            required
            inputMode="numeric"
            label={t('serial.customBaudValue')}
            help="serial.customBaud"
            value={values.customSpeed}
            onValueChange={(text) => change({ customSpeed: text.trim() })}
            {...check('baud')}
          />
        )}
        <Choice name="dataBits" {...bind('dataBits')} options={plain(['5', '6', '7', '8'])} />
        <Choice name="stopBits" {...bind('stopBits')} options={plain(['1', '1.5', '2'])} />
        <Choice
          name="parity"
          {...bind('parity')}
          options={PARITIES.map((value) => ({
            value,
            label: `${value[0]!.toUpperCase()} (${t(`serial.parities.${value}`)})`,
          }))}
        />
        <Choice
          name="flow"
          {...bind('flow')}
          options={FLOWS.map((value) => ({ value, label: t(`serial.flows.${value}`) }))}
        />
      </div>
    </FormDialog>
  )
}

interface ChoiceProps<Value extends string> extends SelectProps<Value> {
  /** The key of both its label and its help. */
  name: 'port' | 'baud' | 'dataBits' | 'stopBits' | 'parity' | 'flow'
  hint?: ReactNode
  required?: boolean
}

/**
 * The generated id ties the label to its select. The remaining props go to Select unchanged, and
 * the type parameter keeps onValueChange limited to the values of the options.
 */
function Choice<Value extends string>({ name, hint, required, ...select }: ChoiceProps<Value>) {
  const { t } = useTranslation('terminal')
  const id = useId()
  return (
    <Field label={t(`serial.${name}`)} htmlFor={id} help={`serial.${name}`} hint={hint} required={required}>
      <Select id={id} {...select} />
    </Field>
  )
}

/**
 * With speed '9600' the result is '9600'; with speed 'custom' and customSpeed '74880' it is
 * '74880'.
 */
const baudTextOf = ({ speed, customSpeed }: SerialForm): string => (speed === CUSTOM ? customSpeed : speed)

/**
 * The const type parameter keeps the literal types, so plain(['5', '6']) yields options of '5' |
 * '6' and not of string.
 */
const plain = <const Value extends string>(values: readonly Value[]) => values.map((value) => ({ value, label: value }))
