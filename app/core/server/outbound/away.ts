import { isOwnService } from '#core/shared/addresses.ts';
import type { App } from '../app.ts';
import { awayBehindProxy } from '../trouble.ts';

/**
 * While one of our own services restarts, the web server in front of it answers in its place, with a page or with nothing.
 * That is no refusal: the request fails as it would without that server.
 */
export function refuseProxyPage(response: Response, url: URL, app: App): Response {
  const isOfProxy = [502, 503, 504].includes(response.status) && !response.headers.get('content-type')?.includes('json');
  if (isOfProxy && isOwnService(app.loadConfig(), url.href)) throw awayBehindProxy(response.status);
  return response;
}
