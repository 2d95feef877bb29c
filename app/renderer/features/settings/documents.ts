// The long documents of the about page, in English only. Import this module late: the licences alone are large.
import licenses from 'virtual:licenses'
import settings from '../../i18n/en/settings.json' with { type: 'json' }

export const LICENSE_GROUPS = licenses

export const NOTICES_OVERVIEW = `# Open-source notices

Velmarch runs on Node.js and is built with the software and the fonts below. Each stays under its own licence, whose
text follows the names of the packages that use it.`

export const OS_ICONS_DOC = `# Operating-system marks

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

const { privacy } = settings

/** Made of the privacy page's own texts, so that the two cannot come to differ. */
export const PRIVACY_DOC = [
  `# ${privacy.title}`,
  privacy.intro,
  ...[{ title: privacy.noTelemetry, body: privacy.noTelemetryBody }, ...Object.values(privacy.features)].map(
    ({ title, body }) => `## ${title}\n\n${body}`,
  ),
].join('\n\n')
