export { SftpPage as Page } from './SftpPage.tsx'
