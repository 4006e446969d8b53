import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { captureSelection } from '#mail/capture/shared/selection.ts';

export interface CopiedText {
  text: string;
  hash: string;
  title?: string;
  /** `list` for rows of companies or people. */
  shape?: string;
  /** The account that it seems to be about. */
  acct?: string;
}
/** The texts on offer, by the id of their toast. */
export const _zvClipOfferText: Record<string, string> = {};

/** Offers to file what the user copied. One offer at a time; nobody has to answer it. */
export function _zvClipOffer({ text, hash, title, shape, acct }: CopiedText): void {
  const id = `zvClipOffer_${hash.replace(/[^\w-]/g, '')}`;
  if (!text || document.getElementById(id)) return;
  for (const other of Object.keys(_zvClipOfferText)) {
    on.dismissToast(other);
    delete _zvClipOfferText[other];
  }
  _zvClipOfferText[id] = text;
  const isList = shape === 'list';
  on.showToast({
    id,
    kind: 'info',
    duration: 20_000,
    title: title || 'Copied something zovira can file',
    msg: isList
      ? 'Import it to see which are already accounts and create the rest.'
      : `File it under ${acct || 'an account'}, or ignore this and nothing happens.`,
    actionLabel: isList ? 'Import the list' : 'File it in zovira',
    onclickJs: call('_zvClipOfferGo', id),
  });
}

export async function _zvClipOfferGo(toastId: string): Promise<void> {
  const text = _zvClipOfferText[toastId];
  delete _zvClipOfferText[toastId];
  on.dismissToast(toastId);
  if (!text) return;
  const answer = await ask(captureSelection, { text, app: 'Clipboard' });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not open the chooser', msg: answer.error });
}
