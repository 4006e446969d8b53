import { on } from '#core/page/handlers.ts';

type Typed = HTMLInputElement | HTMLTextAreaElement;

const words = { writing: 'Writing...', noName: 'Enter a name first', mark: '', longest: 30 };

/** Fills a field of the open record's form with a short text about the record. */
export async function _edtAiDescribe(key: string): Promise<void> {
  const inputOf = (name: string): Typed | null | undefined =>
    document.querySelector('#edtForm')?.querySelector<Typed>(`[name="${CSS.escape(name)}"]`);
  const textOf = (name: string): string => inputOf(name)?.value.trim() ?? '';
  const box = inputOf(key);
  const button = box?.closest('.cell')?.querySelector<HTMLButtonElement>('.ai');
  if (box && button)
    await on._aiDescribeInto(box, button, { name: textOf('name'), url: textOf('url') || textOf('website'), industry: '' }, words);
}
