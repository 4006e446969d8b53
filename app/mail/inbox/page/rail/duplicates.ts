/** People of an account who stand on file twice, for the user to merge or to keep apart. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { contactMerge } from '#book/contacts/shared/merge.ts';
import { companyContacts } from '#book/contacts/shared/people-routes.ts';
import { _contactDupScore, keysToAsk, keysToKeep } from '#book/contacts/shared/same-person.ts';
import { openAccount } from '../conversation/context.ts';
import { inbox } from '../state.ts';
import { readFor } from './work.ts';

export interface DuplicatePair {
  fromId: string;
  intoId: string;
  fromName: string;
  intoName: string;
  fromEmail: string;
  intoEmail: string;
}

export let _zvDupPairs: DuplicatePair[] = [];
/** The pairs that the user kept apart, until the app restarts. */
export const _zvDupIgnore: Record<string, 1> = {};

const keyOf = ({ fromId, intoId }: DuplicatePair): string => `${fromId}>${intoId}`;
const likely = 0.92;
const slotId = 'inbDupReview';

/** The older record stays. */
function pairsAmong(contacts: Contact[]): DuplicatePair[] {
  const kept = new Map<string, Contact[]>();
  const nameOf = ({ name, email }: Contact): string => name || email || '';
  return contacts
    .toSorted((a, b) => (a.createdAt ?? '').localeCompare(b.createdAt ?? ''))
    .flatMap((from) => {
      const into = keysToAsk(from)
        .flatMap((key) => kept.get(key) ?? [])
        .find((earlier) => _contactDupScore(from, earlier) >= likely);
      if (!into) for (const key of keysToKeep(from)) kept.set(key, [...(kept.get(key) ?? []), from]);
      const emails = { fromEmail: from.email ?? '', intoEmail: into?.email ?? '' };
      return into ? { fromId: from.id, intoId: into.id, fromName: nameOf(from), intoName: nameOf(into), ...emails } : [];
    });
}

/** Says under the People section when the account has likely duplicates. */
export async function loadDuplicates(companyId: string): Promise<void> {
  const read = companyId ? await readFor(slotId, () => ask(companyContacts, { companyId })) : undefined;
  if (!read?.answer.ok) return;
  _zvDupPairs = pairsAmong(read.answer.links.map(({ record }) => record)).filter((pair) => !_zvDupIgnore[keyOf(pair)]);
  const label = `Review ${counted(_zvDupPairs.length, 'possible duplicate')}`;
  read.slot.dataset['account'] = companyId;
  read.slot.innerHTML =
    html`${_zvDupPairs.length > 0 && button({ label, icon: 'merge', small: true, press: call('_contactsMergeReview') })}`.text;
}

/** Contacts were written. An open review keeps its lines, and counts anew when it closes. */
export function followDuplicates(): void {
  if (!document.getElementById('zvDupReview')) void loadDuplicates(openAccount());
}

export function _contactsMergeReview(): void {
  const one = ({ fromId, intoId, fromName, intoName, fromEmail, intoEmail }: DuplicatePair, at: number): Html =>
    html`<div class="li" id="zvDupRow${at}">
      <span class="two"><span><span class="cut">${fromName} and ${intoName}</span></span><span><span class="cut">${[fromEmail, intoEmail].filter(Boolean).join(' · ')}</span></span></span>
      ${button({ label: 'Two people', small: true, press: call('_contactsMergeReviewSkip', at) })}
      ${button({ label: 'Merge', small: true, kind: 'line', press: call('_contactMergeDup', fromId, intoId, intoName, fromEmail) })}
    </div>`;
  const closed = (): void => void loadDuplicates(document.getElementById(slotId)?.dataset['account'] ?? '');
  openDialog({ id: 'zvDupReview', title: 'Possible duplicates', width: 560, body: _zvDupPairs.map(one), closed });
}

function settleRow(at: number, words: string): void {
  const line = document.getElementById(`zvDupRow${at}`);
  if (line) Object.assign(line, { textContent: words }).style.opacity = '0.45';
}

export function _contactsMergeReviewSkip(at: number): void {
  const pair = _zvDupPairs[at];
  if (!pair) return;
  _zvDupIgnore[keyOf(pair)] = 1;
  settleRow(at, `Kept as two people — ${pair.fromName} and ${pair.intoName}.`);
  on.showToast({ kind: 'info', title: 'Left as two contacts', msg: 'This pair stops being flagged until the app restarts.' });
}

/** Merges only after a dry run has counted what would move, and the user said yes. */
export async function _contactMergeDup(fromId: string, intoId: string, intoName = '', fromEmail = ''): Promise<void> {
  const failed = (msg: string): void => void on.showToast({ kind: 'error', title: 'Merge failed', msg });
  const dry = await ask(contactMerge, { fromId, intoId, dry: true });
  if (!dry.ok) return failed(dry.error || 'dry run failed');
  const question = `Merge ${fromEmail || 'this contact'} into ${intoName || dry.intoName || 'the other contact'}?`;
  const effect = `${counted(dry.movedRefs, 'linked record')} (notes, emails, tasks) move with it; a differing email is kept as an alternate. The duplicate row is deleted.`;
  if (!(await showConfirm(question, [effect], 'Merge'))) return;
  const merged = await ask(contactMerge, { fromId, intoId });
  if (!merged.ok) return failed(merged.error);
  on.showToast({ kind: 'success', title: 'Merged', msg: `${counted(merged.movedRefs, 'linked record')} moved.` });
  on._pruneRecentlyViewed('contact', [fromId]);
  settleRow(
    _zvDupPairs.findIndex((pair) => pair.fromId === fromId),
    `Merged into ${merged.intoName}.`,
  );
  inbox._zvPeopleInfoAt = {};
  // A record page that lies under the inbox stays there.
  const page = document.getElementById(slotId)?.checkVisibility() ? null : on._entityDetailState;
  if (page) await on._openEntityPage(page.type, page.id === fromId ? intoId : page.id);
  else if (inbox._inboxRailLastMsg) on._inboxRefreshRail(inbox._inboxRailLastMsg);
}
