export const largestDrop: number = 10 * 1024 * 1024;

const office = 'application/vnd.openxmlformats-officedocument';
/** What each accepted type is called, and how its bytes begin; `?` stands for any byte. */
const signatures = new Map([
  ['application/pdf', { kind: 'PDF', start: '%PDF' }],
  ['image/png', { kind: 'PNG', start: '\x89PNG' }],
  ['image/jpeg', { kind: 'JPEG', start: '\xFF\xD8\xFF' }],
  ['image/webp', { kind: 'WebP', start: 'RIFF????WEBP' }],
  ['text/plain', { kind: 'text file', start: '' }],
  ['text/csv', { kind: 'text file', start: '' }],
  [`${office}.wordprocessingml.document`, { kind: 'Word / Excel file', start: 'PK\x03\x04' }],
  [`${office}.spreadsheetml.sheet`, { kind: 'Word / Excel file', start: 'PK\x03\x04' }],
]);

type Sniffed = { ok: true } | { ok: false; error: string };
const isNot = (kind: string): Sniffed => ({ ok: false, error: `the file is not a ${kind} (its bytes say otherwise)` });

/** Whether a file that a reader left is what their browser called it. */
export function _wzDropSniff(bytes: Uint8Array, mime: string): Sniffed {
  const type = mime.toLowerCase();
  const signature = signatures.get(type);
  if (!signature) return { ok: false, error: 'that kind of file is not accepted' };
  const { kind, start } = signature;
  if (start.split('').some((letter, at) => letter !== '?' && bytes[at] !== letter.charCodeAt(0))) return isNot(kind);
  if (type.startsWith('text/') && bytes.subarray(0, 8192).includes(0)) return isNot(kind);
  if (!type.startsWith(office)) return { ok: true };

  const archive = new TextDecoder('latin1').decode(bytes);
  if (/vbaProject\.bin/i.test(archive)) return { ok: false, error: 'files with macros are not accepted' };
  const [folder, name] = type.includes('wordprocessingml') ? ['word/', 'Word file'] : ['xl/', 'Excel file'];
  return archive.includes(folder) ? { ok: true } : isNot(name);
}
