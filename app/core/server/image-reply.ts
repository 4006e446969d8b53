import { Reply } from './reply.ts';

/** An image from a record, a site or a program. An SVG can hold scripts: opened by itself it must not run as a page of the app. */
export function imageReply(type: string, body: Uint8Array, seconds: number): Reply {
  return new Reply(
    200,
    {
      'content-type': type,
      'x-content-type-options': 'nosniff',
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
      'cache-control': `private, max-age=${seconds}`,
    },
    body,
  );
}

/** There is none: the page draws letters in its place. */
export const noImage: Reply = new Reply(204, { 'cache-control': 'private, max-age=60' }, '');
