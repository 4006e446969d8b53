import { xmlText } from '#core/shared/xml-text.ts';

/** The tags from which a chat makes the card of a link that is shared there. It runs no script of the page. */
export function previewTags(facts: { title: string; description?: string; image?: string; site_name?: string }): string {
  return Object.entries(facts)
    .flatMap(([key, content]) => (content ? `<meta property="og:${key}" content="${xmlText(content)}">` : []))
    .join('');
}
