export { CliPage as Page } from './CliPage.tsx'
