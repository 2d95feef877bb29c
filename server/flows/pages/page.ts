import { hash } from 'node:crypto'
import { readFileSync } from 'node:fs'

/** A page of the server, with all scripts and styles inline. */
export interface Page {
  html: string
  /** The content security policy, which allows only what the page contains. */
  policy: string
}

const read = (name: string): string => readFileSync(new URL(name, import.meta.url), 'utf8')
const STYLE = read('page.css')
const SCRIPTS = { ceremony: read('ceremony.js'), link: read('link.js') }

export function ceremonyPage(ceremony: { creates: boolean; options: object }): Page {
  const [title, text, button] = ceremony.creates
    ? ['Add a passkey', 'Your browser asks your device, phone or security key to create it.', 'Create the passkey']
    : ['Sign in to Velmarch', 'Use the passkey of your account. Velmarch continues by itself.', 'Use a passkey']
  const body = `<p>${text}</p>
<button id="start" class="primary" autofocus>${button}</button><button id="cancel">Cancel</button>
<p id="notice" role="alert"></p>
<script type="application/json" id="ceremony">${JSON.stringify(ceremony).replaceAll('<', '\\u003c')}</script>`
  return makePage(title, body, 'ceremony')
}

/** Shown when a link that belongs into the application is opened in a browser. `where` says where to paste it. */
export const linkPage = (title: string, where: string): Page =>
  makePage(
    title,
    `<p>Copy this link. ${where}</p>
<input id="link" aria-label="Link" readonly>
<button id="copy" class="primary">Copy the link</button>`,
    'link',
  )

export const noticePage = (title: string, text: string): Page => makePage(title, `<p>${text}</p>`)

/** Inserts the texts as HTML, so they must be our own. */
function makePage(title: string, body: string, script?: keyof typeof SCRIPTS): Page {
  const code = script ? SCRIPTS[script] : ''
  const source = (text: string) => `'sha256-${hash('sha256', text, 'base64')}'`
  return {
    policy: [
      "default-src 'none'",
      `style-src ${source(STYLE)}`,
      `script-src ${source(code)}`,
      "connect-src 'self'",
      "base-uri 'none'",
      "form-action 'none'",
      "frame-ancestors 'none'",
    ].join('; '),
    html: `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>${STYLE}</style>
<main>
<h1>${title}</h1>
${body}
</main>
${code && `<script type="module">${code}</script>`}
</html>
`,
  }
}
