/** A mail program puts a message on a drag as HTML, and as text under a few lines of headers. */

const linesOf = (text: string, most: number): string[] => text.split('\n', most).map((line) => line.trim());

export function readsLikeMail(text: string): boolean {
  return linesOf(text, 60).some((line) => /^(subject|from):/i.test(line));
}

const _hdrSafe = (value: string): string => value.replace(/[\r\n]+/g, ' ');

/** A message built from what a drag holds; its files and its exact headers don't survive one. */
export function _outlookDragToEml(html: string, text: string, now: Date = new Date()): { raw: string; from: string; subj: string } {
  const lines = linesOf(text, 40);
  const header = (label: string): string =>
    lines
      .find((line) => line.toLowerCase().startsWith(label))
      ?.slice(label.length)
      .trim() ?? '';
  const [from, subj] = [header('from:'), header('subject:')];
  const [type, body] = html.trim() ? ['html', html] : ['plain', text];
  const headers = {
    From: from,
    To: header('to:'),
    Subject: subj,
    Date: header('sent:') || header('date:') || now.toUTCString(),
    'MIME-Version': '1.0',
    'Content-Type': `text/${type}; charset=utf-8`,
  };
  const head = Object.entries(headers).flatMap(([name, value]) => (value ? `${name}: ${_hdrSafe(value)}\n` : []));
  return { raw: `${head.join('')}\n${body}`, from, subj };
}
