export { SshPage as Page } from './SshPage.tsx'
