/** What is still on its way into the mail of an editor: files being read, pictures being scaled, the signature. */
const arriving = new WeakMap<Element, Set<Promise<boolean>>>();

/** Keeps a mail from leaving without what `work` brings, which gives false for what did not come. */
export function bring(editor: Element | null, work: Promise<boolean>): Promise<boolean> {
  if (!editor) return work;
  const own = arriving.get(editor) ?? new Set();
  arriving.set(editor, own.add(work));
  return work.finally(() => own.delete(work));
}

/** Waits until all has come. Where something did not, gives the sentence to hold the mail back with. */
export async function _mailArrived(editor: Element): Promise<string> {
  const own = arriving.get(editor);
  while (own?.size)
    if (!(await Promise.all(own)).every(Boolean))
      return 'Not sent: something could not be attached. Press Send again to send it as it stands.';
  return '';
}
