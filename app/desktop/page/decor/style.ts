/** The look of menus and boxes. A page sets its own colours by custom properties that begin with `--name-`. */
export function decorStyle(name: string): string {
  // Builds a colour that the page can override, with a fallback for light and dark. For the name
  // `app`, the part `raised` becomes `var(--app-raised, light-dark(#ffffff, #26282e))`. Custom
  // properties inherit into the shadow tree, but the layer's host is a child of the root element,
  // so a page has to set them there: on `body` they would not reach the dialog. `light-dark`
  // follows the `color-scheme` in force on the dialog, which is inherited the same way, and gives
  // the light colour when none is set. The name goes into the CSS unescaped, so it must be valid
  // within a property name.
  const color = (part: string, light: string, dark: string) => `var(--${name}-${part}, light-dark(${light}, ${dark}))`
  return `
:host { display: contents !important; -webkit-app-region: no-drag !important; pointer-events: auto !important }
* { box-sizing: border-box; outline: none }

dialog {
  --surface: ${color('raised', '#ffffff', '#26282e')};
  --text: ${color('fg', '#17191f', '#eef0f4')};
  --muted: ${color('muted', '#5b6170', '#a3a9b7')};
  --line: ${color('line', '#0000001f', '#ffffff1f')};
  --hover: ${color('hover', '#0000000f', '#ffffff17')};
  --pressed: ${color('pressed', '#0000001a', '#ffffff24')};
  --accent: ${color('accent', '#2961ce', '#7ba4ff')};
  --on-accent: ${color('accent-fg', '#ffffff', '#10131a')};
  --overlay: ${color('overlay', '#14161c66', '#00000099')};
  --shadow: ${color('shadow', '#14161c26', '#00000066')};
  width: 100%; height: 100%; max-width: none; max-height: none; margin: 0; border: 0; padding: 0; overflow: hidden;
  background: none; color: var(--text); font-size: 0.8125rem; line-height: 1.45; cursor: default; user-select: none;
  font-family: var(--font-sans, system-ui), sans-serif;
}
dialog::backdrop { background: none }

.menu, .box { border: 1px solid var(--line); background: var(--surface); scrollbar-width: thin }
.menu {
  position: absolute; width: max-content; min-width: 11rem; max-width: min(28rem, 100% - 12px);
  max-height: calc(100% - 12px); overflow-y: auto; padding: 4px; border-radius: 0.5rem;
  box-shadow: 0 1px 3px var(--shadow), 0 8px 24px var(--shadow);
}
hr { margin: 4px -4px; border: 0; border-top: 1px solid var(--line) }
.row {
  position: relative; display: flex; align-items: center; gap: 2rem; height: 1.75rem; padding: 0 0.625rem;
  border-radius: 0.3125rem; white-space: pre;
}
.row span { flex: 1; overflow: hidden; text-overflow: ellipsis }
.row kbd { font: inherit; font-size: 0.75rem; color: var(--muted) }
.row.current { background: var(--pressed) }
.row[aria-disabled] { opacity: 0.45 }
.switches .row { padding-left: 1.75rem }
.row[aria-checked='true']::before, .row[aria-haspopup]::after { content: ''; border: solid; border-width: 0 1.5px 1.5px 0 }
.row[aria-checked='true']::before { position: absolute; left: 0.7rem; top: 0.5rem; width: 0.25rem; height: 0.5rem; rotate: 45deg }
.row[aria-haspopup]::after { width: 0.3rem; height: 0.3rem; margin-right: 2px; rotate: -45deg; opacity: 0.75 }

.veil { display: grid; grid-template: 100% / 100%; place-items: center; padding: 1.5rem; background: var(--overlay) }
.box {
  display: flex; flex-direction: column; width: 28rem; max-width: 100%; max-height: 100%; padding: 1.25rem;
  border-radius: 0.75rem; box-shadow: 0 2px 6px var(--shadow), 0 20px 48px var(--shadow); overflow-wrap: anywhere;
}
h1 { margin: 0 0 0.25rem; font-size: 0.75rem; font-weight: 500; color: var(--muted) }
h2 { margin: 0; font-size: 0.9375rem; font-weight: 600 }
p { margin: 0.5rem 0 0; color: var(--muted) }
.text { overflow-y: auto; white-space: pre-wrap; scrollbar-width: thin }
footer { display: flex; flex-wrap: wrap; justify-content: end; gap: 0.5rem; margin-top: 1.25rem }
button {
  min-width: 5rem; min-height: 2rem; padding: 0 0.875rem; border: 1px solid var(--line); border-radius: 0.375rem;
  background: none; color: inherit; font: inherit; font-weight: 500;
}
button:hover { background: var(--hover) }
button.default { border-color: transparent; background: var(--accent); color: var(--on-accent) }
button.default:hover { filter: brightness(1.1) }
button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px }

.edges div { position: fixed; z-index: 2147483647; bottom: 0 }
.w, .e { top: 4px; width: 4px; cursor: ew-resize }
.s { left: 0; right: 0; height: 4px; cursor: ns-resize }
.sw, .se { width: 10px; height: 10px }
.w, .sw { left: 0 }
.e, .se { right: 0 }
.sw { cursor: nesw-resize }
.se { cursor: nwse-resize }

@media (forced-colors: active) { .row.current { outline: 2px solid; outline-offset: -2px } }`
}
