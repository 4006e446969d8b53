import { refuse, type Reply } from './reply.ts';

const plain = (text: unknown): string =>
  String(text ?? '')
    .replaceAll('\r\n', '\n')
    .trim();

/** Refuses texts that would replace what their writer has not read. `before` holds what each field said as they began to write. */
export function refuseUnread(stored: object, sent: object, before: { [field: string]: string } = {}): Reply | undefined {
  const [texts, typed] = [new Map(Object.entries(stored)), new Map(Object.entries(sent))];
  for (const [field, was] of Object.entries(before)) {
    const now = plain(texts.get(field));
    if (now !== plain(was) && now !== plain(typed.get(field)))
      return refuse(409, 'This text was changed elsewhere while you wrote.', { now });
  }
  return undefined;
}
