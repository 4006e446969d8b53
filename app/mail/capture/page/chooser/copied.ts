/** Offers to file what was copied in another program, once the user comes back from there. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { suggestCapture, withoutEnds } from '../../shared/selection.ts';

const [shortest, longest] = [20, 50_000];
/** The hash of what the clipboard held when a window of the app last looked. */
let last: string | undefined;
const windows = new BroadcastChannel('zovira-copied');
windows.onmessage = ({ data }) => (last = String(data));

/** Undefined where it can't be read, as in a window or a pane that is not in use: that says nothing of what was copied. */
async function copiedText(): Promise<string | undefined> {
  // Where the browser would have to ask, nothing is read.
  const allowed = await navigator.permissions.query({ name: 'clipboard-read' as PermissionName }).catch(() => undefined);
  const text = allowed?.state === 'granted' ? await navigator.clipboard.readText().catch(() => undefined) : undefined;
  return text === undefined ? undefined : withoutEnds(text);
}

function hashOf(text: string): string {
  let hash = 0;
  for (const letter of text) hash = (hash * 31 + letter.codePointAt(0)!) % 2_147_483_647;
  return hash.toString(36);
}

/** Notes a text for every window, so that one alone offers it. Whether it is new. */
function isNews(text: string | undefined): text is string {
  if (text === undefined) return false;
  const [before, hash] = [last, hashOf(text)];
  if (before === hash) return false;
  last = hash;
  windows.postMessage(hash);
  return before !== undefined;
}

/** Only a text that names people, a profile or a list is offered: no password and no passing word ever is. */
export async function lookAtCopied(): Promise<void> {
  const text = await copiedText();
  if (!isNews(text) || text.length < shortest || text.length > longest) return;
  const answer = await ask(suggestCapture, { text });
  if (!answer.ok) return;
  const { list, linkedin, people, meeting, account } = answer;
  if (!list && !linkedin && !people.length && !meeting) return;
  on._zvClipOffer({ text, hash: hashOf(text), ...(list && { shape: 'list' }), ...(account && { acct: account.name }) });
}

export function watchCopied(): void {
  const note = async (): Promise<unknown> => isNews(await copiedText());
  // What was copied in here is known already; it is on the clipboard once this event is over.
  addEventListener('copy', () => setTimeout(note));
  addEventListener('focus', () => void lookAtCopied());
  void note();
}
