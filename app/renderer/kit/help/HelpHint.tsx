import { type ReactNode, createContext, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Kbd } from '../../commands/Kbd.tsx'
import { shortcutPlatform, useShortcut } from '../../commands/shortcuts.ts'

/** Lets a help button tell the surrounding `HelpHintScope` that there is help. */
export const HelpHintContext = createContext<((hasHelp: true) => void) | null>(null)

/**
 * Passes a hint about F1 to its content after a help button has first mounted inside. It then stays, so that nothing
 * moves.
 */
export function HelpHintScope({ children }: { children: (hint: ReactNode) => ReactNode }) {
  const [hasHelp, register] = useState(false)
  return <HelpHintContext value={register}>{children(hasHelp && <HelpHint />)}</HelpHintContext>
}

function HelpHint() {
  const { t } = useTranslation()
  const shortcut = useShortcut('help.field')
  const platform = shortcutPlatform()
  return (
    <p className="text-xs text-subtle">
      <Kbd accelerator="F1" platform={platform} />{' '}
      {shortcut && (
        <>
          {t('help.keyHintOr')} <Kbd accelerator={shortcut} platform={platform} />{' '}
        </>
      )}
      {t('help.keyHint')}
    </p>
  )
}
