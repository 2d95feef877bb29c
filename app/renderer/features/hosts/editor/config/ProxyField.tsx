/*
 * Edits the proxy of a config: a menu chooses between inheriting, none and a proxy type, and the
 * details follow once there is an own proxy. Each input sends a small patch to change, which
 * builds a complete proxy and stores it through set. Errors are looked up by field name and passed
 * to the host and port inputs.
 */
import { useTranslation } from 'react-i18next'
import type { ProxySpec } from '#core-model/hosts/proxy'
import { NumberField } from '../../../../kit/controls/NumberField.tsx'
import { SecretInput } from '../../../../kit/controls/SecretInput.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Field } from '../../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../../kit/forms/FieldRow.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { useConfigEdit, useConfigField } from './context.ts'
import { INHERIT, NONE } from './fields.ts'

/**
 * The first entry doubles as the type of a proxy that is created without one.
 */
const TYPES = ['socks5', 'socks4', 'http'] as const
const USUAL_PORT = 1080

/**
 * undefined, null and an object are three different answers here: inherit, no proxy, and an own
 * proxy. The details are hidden for the first two.
 */
export function ProxyField() {
  const { t } = useTranslation('hosts')
  const { form, errors } = useConfigEdit()
  const { id, own: proxy, set, frame } = useConfigField('proxy')

  // Later spreads win, so a patch overrides the current proxy and that overrides the defaults.
  // With no proxy yet, choosing 'socks4' gives host '' and port 1080; with one, host and port
  // survive a change of type. An empty username or password is left out of the result, and so is
  // the password for 'socks4', which is not restored by switching back.
  function change(patch: Partial<ProxySpec>): void {
    const { username, password, ...rest } = { type: TYPES[0], host: '', port: USUAL_PORT, ...proxy, ...patch }
    // SOCKS4 has no passwords.
    set({ ...rest, ...(username && { username }), ...(password && rest.type !== 'socks4' && { password }) })
  }

  // A cleared port is kept as 0 and shown as an empty text, so typing can start afresh.
  return (
    <>
      <Field {...frame}>
        <Select
          id={id}
          value={proxy === undefined ? INHERIT : (proxy?.type ?? NONE)}
          onValueChange={(type) => (type === INHERIT ? set(undefined) : type === NONE ? set(null) : change({ type }))}
          options={[
            { value: INHERIT, label: t('editor.inherit') },
            { value: NONE, label: t('editor.none') },
            ...TYPES.map((value) => ({ value, label: value.toUpperCase() })),
          ]}
        />
      </Field>
      {proxy && (
        <>
          <FieldRow>
            <TextField
              label={t('editor.fields.proxyHost')}
              help="host.proxyHost"
              required
              value={proxy.host}
              onValueChange={(host) => change({ host })}
              {...form.field('proxyHost', errors['proxyHost'])}
            />
            <Field
              label={t('editor.fields.proxyPort')}
              htmlFor="proxy-port"
              help="host.proxyPort"
              {...form.field('proxyPort', errors['proxyPort'])}
            >
              <NumberField
                id="proxy-port"
                min={1}
                value={String(proxy.port || '')}
                onValueChange={(text) => change({ port: Number(text) })}
              />
            </Field>
          </FieldRow>
          <FieldRow>
            <TextField
              label={t(proxy.type === 'socks4' ? 'editor.fields.proxyUserId' : 'editor.fields.proxyUsername')}
              help="host.proxyUsername"
              value={proxy.username ?? ''}
              onValueChange={(username) => change({ username })}
            />
            {proxy.type !== 'socks4' && (
              <Field label={t('editor.fields.proxyPassword')} htmlFor="proxy-password" help="host.proxyPassword">
                <SecretInput
                  id="proxy-password"
                  value={proxy.password ?? ''}
                  onValueChange={(password) => change({ password })}
                />
              </Field>
            )}
          </FieldRow>
        </>
      )}
    </>
  )
}
