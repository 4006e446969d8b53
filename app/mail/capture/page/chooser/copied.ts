/** Offers to file what was copied in another program, once the user comes back from there. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { suggestCapture, withoutEnds } from '../../shared/selection.ts';

const [shortest, longest] = [20, 50_000];
let last: string | undefined;
/** A text that was copied in here is known already. */
let ownCopy = false;

async function copiedText(): Promise<string> {
  // Where the browser would have to ask, nothing is read.
  const allowed = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName }).catch(() => undefined);
  return allowed?.state === 'granted' ? navigator.clipboard.readText().catch(() => '') : '';
}

function hashOf(text: string): string {
  let hash = 0;
  for (const letter of text) hash = (hash * 31 + letter.codePointAt(0)!) % 2_147_483_647;
  return hash.toString(36);
}

/** Only a text that names people, a profile or a list is offered: no password and no passing word ever is. */
export async function lookAtCopied(): Promise<void> {
  const text = withoutEnds(await copiedText());
  const isNew = last !== undefined && text !== last && !ownCopy;
  [last, ownCopy] = [text, false];
  if (!isNew || text.length < shortest || text.length > longest) return;
  const answer = await ask(suggestCapture, { text });
  if (!answer.ok) return;
  const { list, linkedin, people, meeting, account } = answer;
  if (!list && !linkedin && !people.length && !meeting) return;
  on._zvClipOffer({ text, hash: hashOf(text), ...(list && { shape: 'list' }), ...(account && { acct: account.name }) });
}

export function watchCopied(): void {
  addEventListener('copy', () => (ownCopy = true));
  addEventListener('focus', () => void lookAtCopied());
  void copiedText().then((text) => (last ??= withoutEnds(text)));
}
