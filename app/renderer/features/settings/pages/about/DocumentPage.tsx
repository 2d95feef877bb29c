/*
 * Loads the module with the long documents on demand, turns the chosen one into blocks and draws
 * them inside a page frame. Only types are imported from that module at the top, and these vanish
 * when compiled, so the texts arrive through the query's dynamic import. While they load a status
 * line is shown, and a failed load offers a retry. The notices also get the licence groups below
 * their own text.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { LoadFailure } from '../../../../kit/display/LoadFailure.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { PageFrame, type PageFrameProps } from '../../../../kit/screens/PageFrame.tsx'
import { detailTitleClass, sectionTitleClass } from '../../../../kit/styles.ts'
import type { DocumentId, LicenseGroup } from './documents.ts'
import { type Block, parseMarkdownLite } from './markdown-lite.ts'

/**
 * Shared by code blocks and licence texts, so that both keep their line breaks and still wrap long
 * lines.
 */
const TEXT_CLASS = 'font-mono text-xs/4.5 whitespace-pre-wrap'

export function DocumentPage({ document, ...frame }: { document: DocumentId } & Omit<PageFrameProps, 'children'>) {
  const { t, i18n } = useTranslation('settings')
  // One cache entry serves every document, since a single module contains them all. Adding the id
  // to the key would only create several entries for the same module.
  const { data, error, refetch } = useQuery({
    queryKey: ['settings', 'documents'],
    queryFn: () => import('./documents.ts'),
    staleTime: 'static',
  })
  // Data is tested before the error, so text that has loaded stays visible whatever the error
  // holds. The article is marked as English for screen readers, and readers using another language
  // see a note first. The index works as a key because the blocks of a document keep their order.
  return (
    <PageFrame {...frame}>
      <Group>
        <div className="flex flex-col gap-3 p-4 wrap-anywhere select-text">
          {i18n.language !== 'en' && <p className="text-muted">{t('about.documentInEnglish')}</p>}
          {data ? (
            <article lang="en" className="flex flex-col gap-3">
              {parseMarkdownLite(data.DOCUMENTS[document]).map((block, index) => (
                <BlockView key={index} block={block} />
              ))}
              {document === 'notices' && data.LICENSE_GROUPS.map((group) => <Licenses key={group.title} {...group} />)}
            </article>
          ) : error ? (
            <LoadFailure error={error} onRetry={refetch} />
          ) : (
            <p role="status" className="text-muted">
              {t('about.documentLoading')}
            </p>
          )}
        </div>
      </Group>
    </PageFrame>
  )
}

function BlockView({ block }: { block: Block }) {
  switch (block.kind) {
    case 'heading':
      // A '#' heading gives an h2, while '##' and deeper all give the smaller h3.
      return block.level === 1 ? (
        <h2 className={detailTitleClass}>{block.text}</h2>
      ) : (
        <h3 className={`${sectionTitleClass} mt-2`}>{block.text}</h3>
      )
    case 'paragraph':
      return <p>{block.text}</p>
    case 'bullet':
      return <p className="pl-3 -indent-3">• {block.text}</p>
    case 'code':
      return <pre className={TEXT_CLASS}>{block.text}</pre>
    // One table row becomes a card: the first cell is the title, and each other filled cell is a
    // line with its column's label.
    case 'row':
      return (
        <div className="-mb-1 rounded-md border px-3 py-2">
          <p className="font-medium">{block.title}</p>
          {block.fields.map(({ label, value }, index) => (
            <p key={index} className="text-sm text-muted">
              {label}: {value}
            </p>
          ))}
        </div>
      )
  }
}

function Licenses({ title, packages, text }: LicenseGroup) {
  return (
    // The documents fill hundreds of pages, so only the visible part is laid out.
    <section className="mt-2 flex flex-col gap-3 border-t pt-4 [contain-intrinsic-size:auto_50rem] [content-visibility:auto]">
      <h3 className={sectionTitleClass}>{title}</h3>
      <p className="text-sm whitespace-pre-line text-muted">{packages.join('\n')}</p>
      <pre className={TEXT_CLASS}>{text}</pre>
    </section>
  )
}
