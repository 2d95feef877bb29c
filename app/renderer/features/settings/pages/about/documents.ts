// The long documents of the about page, in English only. Import this module lazily: the licences alone are large.
import packageLicenses from 'virtual:licenses'
import settings from '../../../../i18n/en/settings.json' with { type: 'json' }
import { THEME_DEFINITIONS } from '../../../../workspace/theme-definitions.ts'
import { PRIVACY_FEATURES, SENDERS } from './privacy-features.ts'

/**
 * Derived from the keys of DOCUMENTS, so adding a document there extends this type without a
 * second list to maintain.
 */
export type DocumentId = keyof typeof DOCUMENTS
export type LicenseGroup = (typeof packageLicenses)[number]

/**
 * Puts the themes into the same shape as a package group, so the page can draw both alike. A theme
 * whose licence has no url yields an empty array, which flatMap drops; the others become 'name:
 * source, url'. In the text, a backslash at the end of a line joins it to the next, so each
 * paragraph is one long line and only the blank lines remain.
 */
const THEMES: LicenseGroup = {
  title: 'Terminal themes (MIT)',
  packages: THEME_DEFINITIONS.flatMap(({ name, license: { source, url } }) =>
    url ? `${name}: ${source}, ${url}` : [],
  ),
  text: `Copyright (c) the authors of each theme named above

Permission is hereby granted, free of charge, to any person obtaining a copy of this software and associated \
documentation files (the "Software"), to deal in the Software without restriction, including without limitation the \
rights to use, copy, modify, merge, publish, distribute, sublicense, and/or sell copies of the Software, and to permit \
persons to whom the Software is furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all copies or substantial portions of the \
Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR IMPLIED, INCLUDING BUT NOT LIMITED TO THE \
WARRANTIES OF MERCHANTABILITY, FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE AUTHORS OR \
COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR \
OTHERWISE, ARISING FROM, OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE SOFTWARE.`,
}

/**
 * The themes come last, after the groups generated at build time. The page draws them in this
 * order.
 */
export const LICENSE_GROUPS = [...packageLicenses, THEMES]

/**
 * Holds only the introduction. The licence groups are not part of this text; the page adds them
 * below it when the notices are shown. Line breaks inside a paragraph become spaces when it is
 * parsed.
 */
const NOTICES_OVERVIEW = `# Open-source notices

Velmarch runs on Node.js and is built with the software, the fonts and the terminal themes below. Each stays under its
own licence, whose text follows the names of those that use it. The windows are drawn by a browser of this computer,
which is no part of Velmarch.`

/**
 * The table is not drawn as a grid: each row becomes a card titled with the mark. The first one
 * gets the title 'Android' and the lines 'Owner: Google' and 'Licence: CC BY 3.0'.
 */
const OS_ICONS_DOC = `# Operating-system marks

A host's tile shows the mark of its operating system, only to tell you what the host runs. The marks belong to their
owners, and none of them endorses Velmarch.

The drawings come from the Simple Icons collection (CC0 1.0) and are shown in one colour. These have terms of their own:

| Mark | Owner | Licence |
|---|---|---|
| Android | Google | CC BY 3.0 |
| Debian | Software in the Public Interest | CC BY-SA 3.0 |
| Fedora | Red Hat | The Fedora Project's brand guidelines |
| Gentoo | Gentoo Foundation | CC BY-SA 2.5 |
| NixOS | NixOS Foundation | CC BY 4.0 |
| Rocky Linux | Rocky Enterprise Software Foundation | CC BY-SA 4.0 |

A system without a mark in the collection shows a plain picture from Lucide (ISC).`

/**
 * Read straight from the English file rather than through the translation hook, so the document is
 * English in every language. In the table built below, a '|' inside a feature's text would start a
 * new cell and a line break would end the row, so neither belongs in these texts unescaped.
 */
const { privacy } = settings

/** Built from the texts of the privacy page, so that the two cannot differ. */
const PRIVACY_DOC = `${privacy.intro}

# ${privacy.noTelemetry}

${privacy.noTelemetryBody}

The windows have no network of their own: the browser that draws them runs with a separate profile, without its
background services, and behind a proxy address that leads nowhere.

# ${privacy.featuresTitle}

| Feature | What and where to | Done by |
|---|---|---|
${PRIVACY_FEATURES.map((id) => `| ${privacy.features[id].title} | ${privacy.features[id].body} | ${SENDERS[id]} |`).join('\n')}`

/**
 * The keys are the ids by which the about page asks for a document.
 */
export const DOCUMENTS = { privacy: PRIVACY_DOC, notices: NOTICES_OVERVIEW, osIcons: OS_ICONS_DOC }
