import { answerThread } from '#core/server/thread.ts';
import { readListing } from './read-listing.ts';

await answerThread(({ html, url }: { html: string; url: string }) => readListing(html, url));
