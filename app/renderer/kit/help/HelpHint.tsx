import { type ReactNode, createContext, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Kbd } from '../../commands/Kbd.tsx'
import { shortcutPlatform, useShortcut } from '../../commands/shortcuts.ts'
import { cn } from '../cn.ts'

/** How a help button tells the scope around it that there is help to be had. */
export const HelpHintContext = createContext<((hasHelp: true) => void) | null>(null)

/** Hands its content the line about F1 once a help button has shown inside, and from then on, so that nothing jumps. */
export function HelpHintScope({ children }: { children: (hint: ReactNode) => ReactNode }) {
  const [hasHelp, register] = useState(false)
  return <HelpHintContext value={register}>{children(hasHelp && <HelpHint />)}</HelpHintContext>
}

function HelpHint({ className }: { className?: string }) {
  const { t } = useTranslation()
  const shortcut = useShortcut('help.field')
  const platform = shortcutPlatform()
  return (
    <p className={cn('flex flex-wrap items-center gap-1 text-xs text-subtle', className)}>
      <Kbd accelerator="F1" platform={platform} />
      {shortcut && (
        <>
          {t('help.keyHintOr')}
          <Kbd accelerator={shortcut} platform={platform} />
        </>
      )}
      {t('help.keyHint')}
    </p>
  )
}
