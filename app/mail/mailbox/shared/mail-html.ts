import { route, type Route } from '#core/shared/route.ts';

export interface MailHtml {
  ok: true;
  /** Cleaned of all that runs; the pictures that came along are in it. */
  html: string;
  /** It names pictures on the web, whose owners would learn that it is read. */
  remote: boolean;
  /** What came along, but for the pictures in its text; `idx` is a file's place in the mail. */
  files: { idx: number; name: string; mime: string }[];
}
export const mailHtml: Route<{ id: string }, MailHtml> = route('GET', '/api/mail-html/:id');
