import { behindSignIn } from '../trouble.ts';

const isPage = (text: string): boolean => /^\s*(?:<!doctype html|<html)\b/i.test(text);

/**
 * The network of a hotel or a train answers in the place of every service, with a page to sign in on and a status of 200.
 * No service answers what it was sent with a page, so nobody heard of the request, and it fails as it would offline.
 */
export async function refuseSignInPage(response: Response, method: string = 'GET'): Promise<Response> {
  const wasSent = !/^(?:GET|HEAD)$/i.test(method);
  if (!wasSent || !response.ok || !response.headers.get('content-type')?.startsWith('text/html')) return response;
  // A chat's web hook says its "ok" as text/html too.
  if (isPage(await response.clone().text())) throw behindSignIn();
  return response;
}
