export { TerminalPage as Page } from './TerminalPage.tsx'
