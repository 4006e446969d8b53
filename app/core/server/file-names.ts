/** Systems take 255 bytes, and some letters need four. Room is left for an ending, or for what tells two files apart. */
const mostBytes = 240;

/** A file's last letters, from the dot on, which tell programs that they can open it; empty for a name without one. */
const endingOf = (name: string): string => /\.[^.\s]{1,12}$/.exec(name)?.[0] ?? '';

/** A long name loses letters of its middle. */
export function shortName(name: string, longest: number): string {
  const ending = endingOf(name);
  return name.length > longest ? name.slice(0, longest - ending.length) + ending : name;
}

/** A name that any system takes as one part of a path; empty when nothing of it is left. A long one keeps its ending. */
export function safeFileName(given: string, longest = 200): string {
  const name = given
    // A Mac hands out letters apart from their accents, as which nobody types them.
    .normalize()
    // Marks of direction can have a program look like a document.
    .replace(/[\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '')
    // eslint-disable-next-line no-control-regex -- these are the ones that systems refuse
    .replace(/[\u0000-\u001f\u007f<>:"/\\|?*]/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+|[. ]+$/g, '');
  const ending = endingOf(name);
  let room = mostBytes - Buffer.byteLength(ending);
  const stem = Array.from(name.slice(0, name.length - ending.length))
    .slice(0, longest - ending.length)
    .filter((letter) => (room -= Buffer.byteLength(letter)) >= 0)
    .join('');
  // Windows has devices of these names, whatever ending follows.
  const isDevice = process.platform === 'win32' && /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(stem);
  return `${stem}${isDevice ? '_' : ''}${ending}`.trimEnd();
}

/** The header that names a file which is sent: to be saved, or to be shown where the browser can. */
export function disposition(how: 'attachment' | 'inline', name: string): string {
  const encoded = encodeURIComponent(name).replace(/['()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`);
  return `${how}; filename*=UTF-8''${encoded}`;
}
