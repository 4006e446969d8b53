import { behindSignIn } from '../trouble.ts';

const isPage = (text: string): boolean => /^\s*(?:<!doctype html|<html)\b/i.test(text);

/**
 * The network of a hotel or a train answers in the place of every service, with a page to sign in on and a status of 200.
 * No service gives a page to who sends it something, or shows a key: nobody heard of the request, and it fails as it would offline.
 */
export async function refuseSignInPage(response: Response, { method = 'GET', headers }: RequestInit = {}): Promise<Response> {
  const wantsData = !/^(?:GET|HEAD)$/i.test(method) || new Headers(headers).has('authorization');
  if (!wantsData || !response.ok || !response.headers.get('content-type')?.startsWith('text/html')) return response;
  // A chat's web hook says its "ok" as text/html too.
  if (isPage(await response.clone().text())) throw behindSignIn();
  return response;
}
