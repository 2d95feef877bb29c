import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { Road } from './road/Road.tsx'
import './theme.css'

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <Road />
  </StrictMode>,
)
