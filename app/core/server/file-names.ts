/** Systems take 255 bytes, and some letters need four. Room is left for an ending, or for what tells two files apart. */
const mostBytes = 240;

/** A name that any system takes as one part of a path; empty when nothing of it is left. */
export function safeFileName(given: string, longest = 200): string {
  const name = given
    // eslint-disable-next-line no-control-regex -- these are the ones that systems refuse
    .replace(/[\u0000-\u001f\u007f<>:"/\\|?*]/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+|[. ]+$/g, '');
  let room = mostBytes;
  return [...name]
    .slice(0, longest)
    .filter((letter) => (room -= Buffer.byteLength(letter)) >= 0)
    .join('')
    .trimEnd();
}

/** The header that names a file which is sent: to be saved, or to be shown where the browser can. */
export function disposition(how: 'attachment' | 'inline', name: string): string {
  const encoded = encodeURIComponent(name).replace(/['()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`);
  return `${how}; filename*=UTF-8''${encoded}`;
}
