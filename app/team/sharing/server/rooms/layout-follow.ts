// The shares of a type follow the record's own page for as long as they have no layout of their own.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { route } from '#core/shared/route.ts';
import { followLayout, followPath, layoutFollows } from '../../shared/view-routes.ts';

export const keyOf = (type: string): string => `layout-${type.trim()}-room`;
export const okType = (type = ''): boolean => /^[\w-]{1,60}$/.test(type.trim());

const sent = { type: z.string().optional() };
const noType = (): Reply => refuse(400, 'which kind of record?');

function hasOwnLayout({ store }: App, type: string): boolean {
  const { layout } = (store.get('entity_def', keyOf(type)) ?? {}) as { layout?: unknown };
  return Array.isArray(layout) && layout.length > 0;
}

export const answerLayoutFollow: Answered[] = [
  answer(layoutFollows, sent, ({ type = '' }, app) => (okType(type) ? { ok: true, following: !hasOwnLayout(app, type) } : noType())),
  answer(followLayout, sent, async ({ type = '' }, app) => {
    if (!okType(type)) return noType();
    const dropped = hasOwnLayout(app, type);
    await app.store.remove('entity_def', keyOf(type));
    return { ok: true, following: true, dropped };
  }),
  ...(['PUT', 'DELETE'] as const).map((method) =>
    answer(route<{ type?: string }, never>(method, followPath), sent, ({ type }) => (okType(type) ? refuse(405, 'GET or POST') : noType())),
  ),
];
