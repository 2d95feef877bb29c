// Shows every component of the kit in every state: `npm run gallery`. Not part of any build.
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import '../i18n/catalogues.ts'
import { ToastProvider } from '../kit/layers/ToastProvider.tsx'
import { TooltipProvider } from '../kit/layers/Tooltip.tsx'
import '../theme.css'
import { Gallery } from './Gallery.tsx'

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <TooltipProvider>
      <ToastProvider>
        <Gallery />
      </ToastProvider>
    </TooltipProvider>
  </StrictMode>,
)
