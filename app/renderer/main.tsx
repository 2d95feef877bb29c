import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { platform } from './bridge.ts'
import { loadFeatures } from './features/features.ts'
import { App } from './frame/App.tsx'
import { applyWindowChrome } from './frame/chrome.ts'
import { applyUiScale, readUiScale } from './look/scale.ts'
import { installAppLog } from './start/app-log.ts'
import './theme.css'

installAppLog()
applyUiScale(readUiScale())
applyWindowChrome()

const root = document.getElementById('root')
if (!root) throw new Error('#root missing')
createRoot(root).render(
  <StrictMode>
    <App platform={platform()} />
  </StrictMode>,
)

let isReady = false
void loadFeatures().then(() => (isReady = true))

if (new URLSearchParams(location.search).get('e2e') === '1')
  void import('./start/test-probe.ts').then(({ installTestProbe }) => installTestProbe(window, () => isReady))
