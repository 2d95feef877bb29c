/*
 * Builds one self-contained HTML page from a report. Each text of the report goes through
 * escapeHtml before it is put into the markup, and the finished page is measured in its
 * URL-encoded form. A page that would be too long throws REPORT_TOO_LARGE and is never cut short.
 */
import type { ReportDocument } from '#contract/ipc/views/report-document'
import { errorWithText } from '#core-model/error-text'

/** The longest data URL of a page that a browser accepts. */
const REPORT_PDF_URL_MAX = 2 * 2 ** 20
const ADDRESS_START = 'data:text/html;charset=utf-8,'

const STYLE = `
body { font: 10pt system-ui, sans-serif; }
h1 { font-size: 14pt; margin: 0; }
.subtitle { color: #666; }
.note { border-left: 3px solid #bbb; padding-left: 8px; }
table { width: 100%; border-collapse: collapse; }
tr { break-inside: avoid; }
th, td { text-align: left; vertical-align: top; padding: 3px 6px; border-bottom: 1px solid #ccc; overflow-wrap: anywhere; }
.highlight { background: #fff3cd; }
`

/** A report as a printable page. It runs no script and loads nothing. */
export function reportPage({ title, subtitle, notes, header, rows }: ReportDocument): string {
  const cells = (tag: 'th' | 'td', texts: readonly string[]) =>
    texts.map((text) => `<${tag}>${escapeHtml(text)}</${tag}>`).join('')
  const body = rows.map((row) => `<tr${row.highlight ? ' class="highlight"' : ''}>${cells('td', row.cells)}</tr>`)
  const page = `<!doctype html>
<html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${escapeHtml(title)}</title><style>${STYLE}</style></head>
<body><h1>${escapeHtml(title)}</h1><p class="subtitle">${escapeHtml(subtitle)}</p>
${notes.map((note) => `<p class="note">${escapeHtml(note)}</p>`).join('\n')}
<table><thead><tr>${cells('th', header)}</tr></thead><tbody>${body.join('\n')}</tbody></table></body></html>`
  // Percent-encoding makes the page longer: a less-than sign takes three characters as %3C, and a
  // euro sign takes nine. So the limit applies to the encoded length, though the plain page is
  // returned.
  if (ADDRESS_START.length + encodeURIComponent(page).length > REPORT_PDF_URL_MAX)
    throw errorWithText('REPORT_TOO_LARGE')
  return page
}

const ESCAPED: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}
/**
 * A single pass replaces each character once, so R&D becomes R&amp;D, and the ampersand of that
 * entity is not escaped again.
 */
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => ESCAPED[character] ?? character)
