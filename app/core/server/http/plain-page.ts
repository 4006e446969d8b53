import { Reply } from '../reply.ts';

const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
const escape = (text: string): string => text.replace(/[&<>]/g, (mark) => marks[mark] ?? mark);

/** A page that stands alone, for what is said before or beside the app. `markup` stands below the words as it is, such as a form. */
export function plainPage(status: number, heading: string, line: string, markup: string = ''): Reply {
  const body = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escape(heading)}</title>
<style>
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; --line: light-dark(#dcdce8, #34374a); background: light-dark(#f7f7fb, #0d0f1a); color: light-dark(#1b1b2b, #ecedf7) }
  body { box-sizing: border-box; width: min(32rem, 100% - 2rem); margin: 16vh auto 4rem; padding: 2rem; border: 1px solid var(--line); border-radius: 12px; background: light-dark(#fff, #161929); overflow-wrap: anywhere }
  h1 { margin: 0; font-size: 1.4rem; line-height: 1.25; text-wrap: balance }
  p { margin: .75rem 0 0; color: light-dark(#5d6079, #a3a7c2) }
  p:empty { display: none }
  form, h1 ~ a { display: block; margin-top: 1.25rem }
  a { color: light-dark(#5142c9, #9a8fff) }
  textarea { box-sizing: border-box; width: 100%; margin: .5rem 0; padding: .5rem .75rem; border: 1px solid light-dark(#8b8da3, #6d7190); border-radius: 8px; background: none; color: inherit; font: inherit }
  button { min-height: 44px; padding: .5rem 1.1rem; border: 0; border-radius: 8px; background: light-dark(#5142c9, #9a8fff); color: light-dark(#fff, #0d0f1a); font: 600 1rem/1.3 system-ui, sans-serif; cursor: pointer }
</style>
<h1>${escape(heading)}</h1>
<p>${escape(line)}</p>${markup}
</html>
`;
  return new Reply(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }, body);
}
