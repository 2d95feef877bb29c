/*
 * Lists the profiles, creates new ones and switches to another after a confirmation. The page
 * remembers which profile was chosen, and the dialog exists only while there is one. Creating a
 * profile fetches the list again, whereas a successful switch ends with the window reloading, so
 * the dialog has no normal way back once the switch has begun.
 */
import { useMutation } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ProfileView } from '#contract/ipc/views/profiles'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { Fields } from '../../../kit/forms/Fields.tsx'
import { Form } from '../../../kit/forms/Form.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { attempt, reportError, toast } from '../../../kit/layers/toast.ts'
import { PageFrame } from '../../../kit/screens/PageFrame.tsx'
import { rowClass } from '../../../kit/styles.ts'
import { useProfiles } from '../../../state/profiles.ts'

/**
 * Limits the text in the field, so spaces that are trimmed later count towards it.
 */
const MAX_NAME_LENGTH = 64

export function ProfilesPage() {
  const { t } = useTranslation('settings')
  const { data, error, refetch } = useProfiles()
  // The profile waiting for confirmation; undefined means that no dialog is shown.
  const [target, setTarget] = useState<ProfileView>()
  return (
    <PageFrame title={t('categories.profiles')}>
      <p className="text-muted">{t('profiles.hint')}</p>
      <Group>
        {error && <LoadFailure error={error} onRetry={refetch} />}
        {data?.map((profile) => (
          <ProfileRow key={profile.id} profile={profile} onSwitch={() => setTarget(profile)} />
        ))}
        <NewProfile onCreated={refetch} />
      </Group>
      {target && <SwitchDialog profile={target} onClose={() => setTarget(undefined)} />}
    </PageFrame>
  )
}

function ProfileRow({ profile: { name, active }, onSwitch }: { profile: ProfileView; onSwitch: () => void }) {
  const { t } = useTranslation('settings')
  // Destructuring a string goes by code point, so a name that begins with an emoji does not yield
  // half a character. The default covers an empty name, where toUpperCase would otherwise fail on
  // undefined.
  const [initial = ''] = name
  return (
    <div role="group" aria-label={name} className={rowClass}>
      <span aria-hidden className="-mr-1 grid size-7 place-content-center rounded-full bg-hover font-semibold">
        {initial.toUpperCase()}
      </span>
      <span className="flex-1 truncate">{name}</span>
      {active ? (
        <Badge>{t('profiles.active')}</Badge>
      ) : (
        <Button size="sm" onClick={onSwitch}>
          {t('profiles.switch')}
        </Button>
      )}
    </div>
  )
}

/**
 * Keeps the raw text in state and derives the name from it, so spaces can be typed between words
 * without being trimmed away.
 */
function NewProfile({ onCreated }: { onCreated: () => unknown }) {
  const { t } = useTranslation('settings')
  const [typed, setTyped] = useState('')
  const name = typed.trim()
  // The first argument and the disabled button test the same condition: text made of spaces only
  // becomes '' and cannot be submitted.
  const { submit, isBusy } = useSubmit(name !== '', () =>
    attempt(async () => {
      // The steps after this line run only if the call succeeds, so a failed creation leaves the
      // typed name in place. The notice uses the name from the answer.
      const created = await invoke('profiles.create', { name })
      setTyped('')
      onCreated()
      toast({ title: t('profiles.created', { name: created.name }), variant: 'success' })
    }),
  )
  return (
    <Form className="flex items-center gap-2 p-3" onSubmit={submit} {...helpScope}>
      <Fields busy={isBusy} className="contents">
        <Input
          aria-label={t('profiles.newName')}
          placeholder={t('profiles.newName')}
          maxLength={MAX_NAME_LENGTH}
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
        />
      </Fields>
      <InfoTip help="settings.profileName" label={t('profiles.newName')} />
      <Button type="submit" busy={isBusy} disabled={name === ''}>
        {t('profiles.create')}
      </Button>
    </Form>
  )
}

/**
 * Asks before switching and stays open while the switch is under way. It is mounted anew for each
 * choice, so the mutation starts out idle.
 */
function SwitchDialog({ profile: { id, name }, onClose }: { profile: ProfileView; onClose: () => void }) {
  const { t } = useTranslation('settings')
  // The state is idle only until the first mutate call and does not return to idle after success
  // or failure. From then on the button is busy and cancelling does nothing, so the two callbacks
  // below must close the dialog where it should close.
  const { mutate, isIdle } = useMutation({
    mutationFn: () => invoke('profiles.switch', { id }),
    // With isSwitching true the dialog stays until the reload; with false no reload is coming, so
    // it closes.
    onSuccess: ({ isSwitching }) => isSwitching || onClose(),
    // Closing is needed here because the mutation is no longer idle, and the cancel button could
    // not dismiss the dialog. The user can open it again for another try.
    onError(error) {
      reportError(error)
      onClose()
    },
  })
  // The button stays busy until the window reloads with the other profile.
  return (
    <ConfirmDialog
      open
      title={t('profiles.switchTitle', { name })}
      description={t('profiles.switchBody')}
      confirmLabel={t(isIdle ? 'profiles.switch' : 'profiles.switching')}
      busy={!isIdle}
      onConfirm={() => mutate()}
      onCancel={() => isIdle && onClose()}
    />
  )
}
