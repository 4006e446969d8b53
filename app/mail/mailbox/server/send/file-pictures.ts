import { readMessageFile } from '../mime/message-file.ts';
import { compose } from './compose.ts';
import { _inlineImagePrep } from './inline-images.ts';

const kept = ['date', 'message-id', 'in-reply-to', 'references', 'x-unsent'];

/** A message file that a mail program is to send, with the pictures in its text as parts of it, as in a mail that is sent from here. */
export async function withPictureParts(eml: string): Promise<string> {
  if (!/\bX-Unsent: 1\b/i.test(eml)) return eml;
  const { headers, html, text, files } = readMessageFile(Buffer.from(eml));
  const prepared = await _inlineImagePrep(html, files);
  if (prepared.attachments.length === files.length) return eml;
  const line = (name: string): string => headers.get(name) ?? '';
  const lines = (name: string): string[] => [line(name)].filter(Boolean);
  const message = compose({
    from: line('from'),
    to: lines('to'),
    cc: lines('cc'),
    bcc: lines('bcc'),
    subject: line('subject'),
    headers: Object.fromEntries(kept.filter((name) => headers.has(name)).map((name) => [name, line(name)])),
    text,
    ...prepared,
  });
  message.keepBcc = true;
  return String(await message.build());
}
