import { RESERVED_FILE_NAME } from './names.ts'

/** Transfer ids with this prefix belong to edited files, so that windows can show conflicts accordingly. */
export const EDIT_IN_PLACE_XFER_PREFIX = 'edit_'

/** The extensions that may be opened with the system's default program, because no system executes them. */
export const OS_OPEN_TEXT_EXTENSIONS: ReadonlySet<string> = new Set(
  `txt text md markdown rst adoc log out err conf cfg cnf config ini toml yaml yml json jsonc json5 xml env properties
  props service timer socket mount target rules list repo sources lock diff patch sql tf tfvars hcl nix dockerfile c h
  cc cpp hpp cs go rs java kt swift ts css scss less
  bashrc bash_profile bash_login bash_logout bash_aliases profile login logout zshrc zshenv zprofile zlogin zlogout
  cshrc tcshrc kshrc inputrc vimrc gvimrc exrc nanorc screenrc tmux wgetrc curlrc netrc hgrc gitconfig gitignore
  gitattributes gitmodules dockerignore editorconfig htaccess npmrc nvmrc yarnrc prettierrc eslintrc babelrc pylintrc
  flake8 xresources xdefaults selected_editor hushlogin`.split(/\s+/),
)

/** Programs by extension. The extension may have a leading dot, and any case. */
type AppsByExtension = Readonly<Record<string, string>>

/** A file name that is valid on every platform. */
export function safeLocalName(remoteName: string): string {
  const name = remoteName.replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_').replace(/(?<![. ])[. ]+$/, '')
  return RESERVED_FILE_NAME.test(name) ? `_${name}` : name || 'file'
}

/** In lower case. The extension of ".bashrc" is "bashrc". */
export function extensionOf(path: string): string {
  return /\.([^./\\]*)$/.exec(path)?.[1]?.toLowerCase() ?? ''
}

export function appForExtension(apps: AppsByExtension, ext: string): string | undefined {
  if (ext === '') return undefined
  return Object.entries(apps)
    .find(([key, app]) => namesExtension(key, ext) && app.trim() !== '')?.[1]
    .trim()
}

export function withAppForExtension(apps: AppsByExtension, ext: string, app: string): AppsByExtension {
  const others = Object.entries(apps).filter(([key]) => !namesExtension(key, ext))
  return Object.fromEntries([...others, [`.${ext}`, app]])
}

function namesExtension(key: string, ext: string): boolean {
  return key.replace(/^\./, '').toLowerCase() === ext
}
