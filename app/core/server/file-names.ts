/** A name that any system takes as one part of a path; empty when nothing of it is left. */
export function safeFileName(given: string, longest = 200): string {
  const name = given
    // eslint-disable-next-line no-control-regex -- these are the ones that systems refuse
    .replace(/[\u0000-\u001f\u007f<>:"/\\|?*]/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[. ]+|[. ]+$/g, '');
  return [...name].slice(0, longest).join('').trimEnd();
}

/** The header that names a file which is sent: to be saved, or to be shown where the browser can. */
export function disposition(how: 'attachment' | 'inline', name: string): string {
  const encoded = encodeURIComponent(name).replace(/['()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`);
  return `${how}; filename*=UTF-8''${encoded}`;
}
