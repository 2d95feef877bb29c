import { StrictMode } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { platform } from './bridge.ts'
import { keepEarlyActions } from './commands/actions.ts'
import { loadFeatures } from './features/features.ts'
import { App } from './frame/App.tsx'
import { applyWindowChrome } from './frame/chrome.ts'
import { applyFrameLanguage, applyLanguageChoice, savedChoice } from './i18n/i18n.ts'
import { applyUiScale, readUiScale } from './theme/scale.ts'
import { restoreAppLook } from './theme/theme.ts'
import { installAppLog } from './app-log.ts'
import './theme.css'

const PAINT_MAX_MS = 300

installAppLog()
applyUiScale(readUiScale())
restoreAppLook()
applyWindowChrome()
// Before the first frame, which would otherwise be in English.
await applyFrameLanguage()

const root = document.getElementById('root')
if (!root) throw new Error('#root missing')
// Synchronously, so that the first frame is not empty.
flushSync(() =>
  createRoot(root).render(
    <StrictMode>
      <App platform={platform()} />
    </StrictMode>,
  ),
)

const runEarlyActions = keepEarlyActions()
let isReady = false
// Even requesting these files takes time, which the first frame must not wait for.
void firstPaint()
  .then(() => Promise.all([import('./i18n/catalogues.ts'), applyLanguageChoice(savedChoice())]))
  .then(loadFeatures)
  .then(runEarlyActions)
  .then(() => (isReady = true))

if (new URLSearchParams(location.search).get('e2e') === '1')
  void import('./test-probe.ts').then(({ installTestProbe }) => installTestProbe(window, () => isReady))

/** Settles when the first frame is on the screen. A window that starts minimized has none. */
function firstPaint(): Promise<void> {
  return new Promise((resolve) => {
    new PerformanceObserver((seen) => seen.getEntriesByName('first-contentful-paint')[0] && resolve()).observe({
      type: 'paint',
      buffered: true,
    })
    setTimeout(resolve, PAINT_MAX_MS)
  })
}
