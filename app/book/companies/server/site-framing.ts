import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { siteFraming } from '../shared/site-text.ts';

/** A policy's `frame-ancestors` holds over the older header; only a wildcard lets this app in. */
export function allowsFraming(headers: Headers): boolean {
  const ancestors = [...(headers.get('content-security-policy') ?? '').matchAll(/frame-ancestors([^;,]*)/gi)].map(([, sources = '']) =>
    sources.split(/\s+/),
  );
  return ancestors.length
    ? ancestors.every((sources) => sources.includes('*'))
    : !/deny|sameorigin/i.test(headers.get('x-frame-options') ?? '');
}

export const answerSiteFraming: Answered = answer(siteFraming, { url: z.url() }, async ({ url }, app) => {
  const reply = await app
    .fetch('Asking a website whether it may be shown in the app', url, { outside: true, signal: AbortSignal.timeout(8000) })
    .catch(() => undefined);
  await reply?.body?.cancel();
  return { ok: true, allowed: reply?.ok === true && allowsFraming(reply.headers) };
});
