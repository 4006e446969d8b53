import { answerThread } from '#core/server/thread.ts';
import { linksOf, readPage, scopeOf } from './read-page.ts';

await answerThread(({ html, url }: { html: string; url: string }) => ({ ...readPage(html), links: linksOf(html, url, scopeOf(url)) }));
