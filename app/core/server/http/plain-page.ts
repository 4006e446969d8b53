import { Reply } from '../reply.ts';

const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
const escape = (text: string): string => text.replace(/[&<>]/g, (mark) => marks[mark] ?? mark);

/** A page that stands alone, for what is said before or beside the app. `markup` stands below the words as it is, such as a form. */
export function plainPage(status: number, heading: string, line: string, markup: string = ''): Reply {
  const body = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>zovira</title>
<style>
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif }
  body { max-width: 32rem; margin: 20vh auto; padding: 0 1.5rem }
  h1 { font-size: 1.25rem }
</style>
<h1>${escape(heading)}</h1>
<p>${escape(line)}</p>${markup}
</html>
`;
  return new Reply(status, { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' }, body);
}
