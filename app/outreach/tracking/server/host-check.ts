import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { _trackClickBase, trackHostCheck } from '../shared/hosted.ts';

/** Why a host can't be used; nothing when it serves both the pixel and the links. */
async function faultOf(app: App, base: string): Promise<string | undefined> {
  const ask = (url: string): Promise<Response | undefined> =>
    app.fetch('Testing your tracking host', url, { redirect: 'manual', signal: AbortSignal.timeout(10_000) }).catch(() => undefined);
  if (!/^https?:$/.test(URL.parse(base)?.protocol ?? '')) return 'That is no web address.';
  const pixel = await ask(base);
  if (!pixel) return 'That host does not answer.';
  if (!pixel.headers.get('content-type')?.startsWith('image/')) return 'That host serves no open pixel.';
  const clickBase = _trackClickBase({ ...app.loadConfig(), trackPixelBase: base });
  const click = clickBase ? await ask(clickBase) : undefined;
  return click && click.status !== 404 && click.status < 500 ? undefined : 'That host serves the open pixel, but no click redirect.';
}

export const answerHostCheck: Answered = answer(trackHostCheck, { base: z.string() }, async ({ base }, app) => {
  const error = await faultOf(app, base);
  return error ? { ok: false, error } : { ok: true };
});
