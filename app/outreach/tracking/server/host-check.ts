import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { _trackClickBase, clicksBeside, trackHostCheck, type TrackingPull } from '../shared/hosted.ts';
import { postTo } from './cloud-call.ts';
import { trackingFigures } from './door.ts';
import { _trackLinkKeyEnsure, trackedLink, trackingSecret } from './sends.ts';
import { _trackPid } from './signing.ts';

const purpose = 'Testing your tracking host';
/** No mail has this token, so the service counts nothing for it. */
const token = 'test';

/** Why a host can't be used; nothing when it serves the pixel, and the links at `clicks`. */
async function faultOf(app: App, base: string, clicks: string): Promise<string | undefined> {
  const ask = (url: string): Promise<Response | undefined> =>
    app.fetch(purpose, url, { redirect: 'manual', signal: AbortSignal.timeout(10_000) }).catch(() => undefined);
  if (!/^https?:$/.test(URL.parse(base)?.protocol ?? '')) return 'That is no web address.';
  const pixel = await ask(base);
  if (!pixel) return 'That host does not answer.';
  if (!pixel.headers.get('content-type')?.startsWith('image/')) return 'That host serves no open pixel.';
  if (!clicks) return 'Its address must end with /px: the links are looked for beside it, at /cl.';

  const [key, secret] = [await _trackLinkKeyEnsure(app), await trackingSecret(app)];
  if (!key || !secret) return 'The tracking keys can’t be read until the app is unlocked.';
  const sent: TrackingPull = { secret, key, since: app.now() };
  const register = async (): Promise<boolean> => (await postTo(app, clicks, sent, purpose, 'That host')).ok;
  // It must lead to the service that knows the mails which have gone, for their readers still unsubscribe there.
  if (_trackClickBase(app.loadConfig())) await app.use(trackingFigures).sync();
  else await register();
  const link = await ask(trackedLink(clicks, key, { pid: _trackPid(secret), token }, base));
  if (!link || link.status === 404 || link.status >= 500) return 'That host serves the open pixel, but no click redirect.';
  return link.headers.get('location') && (await register()) ? undefined : 'That host does not pass its links on to your tracking service.';
}

export const answerHostCheck: Answered = answer(trackHostCheck, { base: z.string() }, async ({ base }, app) => {
  const clicks = clicksBeside(base);
  const error = await faultOf(app, base, clicks);
  return error ? { ok: false, error } : { ok: true, clicks };
});
