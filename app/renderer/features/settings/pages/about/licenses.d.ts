/** Made by scripts/licenses.ts when the windows are built. */
declare module 'virtual:licenses' {
  const groups: { title: string; packages: string[]; text: string }[]
  export default groups
}
