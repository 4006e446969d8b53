/** Facts about an account, read from a conversation or a marked passage, reviewed by the user and then stored. */
import { ask, noServer } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, openDialog, sectionHead } from '#core/page/kit.ts';
import {
  applyEnrichment,
  type ContactProposal,
  type Enrichment,
  type FieldProposal,
  type Proposals,
  scanForFacts,
} from '../../shared/enrichment.ts';
import { messagesOf } from '../conversation/context.ts';
import { inbox } from '../state.ts';

/** A press on a button takes the marking away before its handler runs. */
export let _zvLastSel = { text: '', at: 0 };
const rememberedMs = 15_000;

/** What is marked inside a field counts as collapsed, and is no passage of a mail. */
function markedIn(inside: Document | null): string {
  const selection = inside?.getSelection();
  return selection?.rangeCount ? String(selection.getRangeAt(0)) && String(selection).trim() : '';
}

export function _zvRememberSelection(inside: Document): void {
  if (markedIn(inside)) _zvLastSel = { text: markedIn(inside), at: Date.now() };
}
document.addEventListener('selectionchange', () => _zvRememberSelection(document));

/** What the user marked, in the page or in a mail's frame, or a moment ago. */
export function _zvSelectionText(): string {
  const documents = [document, ...Array.from(document.querySelectorAll('iframe'), (frame) => frame.contentDocument)];
  return documents.map(markedIn).find(Boolean) ?? (Date.now() - _zvLastSel.at < rememberedMs ? _zvLastSel.text : '');
}

const shortestPassage = 12;

export function _zvEnrichFromThread(hash: string, companyId: string): Promise<unknown> {
  const marked = _zvSelectionText();
  if (marked.length >= shortestPassage) return on._zvEnrichScan(marked, companyId, 'highlighted text');
  const msgs = messagesOf(hash).length ? messagesOf(hash) : [inbox._inboxOpenMsgObj ?? []].flat();
  // The whole text, for it is the signatures that tell titles and numbers.
  const text = msgs.map(({ subject, bodyText, body = '' }) => `${subject}\n${(bodyText || body).slice(0, 3000)}`).join('\n\n');
  return on._zvEnrichScan(text.slice(0, 12_000), companyId, 'this email thread');
}

/** What the open review offers. */
export let _zvEnrichState: Proposals & { companyId: string; source: string } = {
  companyId: '',
  source: '',
  proposals: [],
  contactProposals: [],
};

function choice(mark: string, at: number, words: string, detail: string, isTicked: boolean): Html {
  return html`<label class="enrich-choice"><input${attributes({ type: 'checkbox', class: 'chk', [mark]: at, checked: isTicked })} /><span>${words}<small>${detail}</small></span></label>`;
}

/** What would replace a value on file waits for the user's own tick. */
function changeChoice(mark: string, { label, shown, current }: FieldProposal, at: number): Html {
  return choice(mark, at, shown, current ? `${label}, in place of ${current}` : label, !current);
}

function contactChoice(proposal: ContactProposal, at: number): Html {
  if (!proposal.create) return changeChoice('data-enrichct', proposal, at);
  const { firstName, lastName, jobTitle, email, phone, mobile } = proposal.person;
  const details = ['New contact', jobTitle, email, phone, mobile].filter(Boolean).join(' · ');
  return choice('data-enrichct', at, [firstName, lastName].filter(Boolean).join(' '), details, true);
}

/** Reads a text for what the account's records lack, and opens the review when it finds anything. */
export async function _zvEnrichScan(text: string, companyId: string, source: string): Promise<'failed' | 'nothing' | 'review'> {
  const id = on.showToast({ kind: 'loading', title: `Reading ${source}…`, persistent: true });
  const answer = await ask(scanForFacts, { companyId, text, source });
  on.dismissToast(id);
  const { proposals = [], contactProposals = [], kept = [] } = answer.ok ? answer : {};
  document.getElementById('zvEnrichPop')?.remove();
  _zvEnrichState = { companyId, source, proposals, contactProposals };
  if (!proposals.length && !contactProposals.length) {
    on.showToast(
      answer.ok ? { kind: 'info', title: `Nothing new in ${source}` } : { kind: 'error', title: 'Could not enrich', msg: answer.error },
    );
    return answer.ok ? 'nothing' : 'failed';
  }
  const group = (title: string, choices: Html[]): Html => html`${choices.length > 0 && sectionHead({ title })}${choices}`;
  openDialog({
    id: 'zvEnrichPop',
    title: `Found in ${source}`,
    width: 520,
    body: [
      group(
        'Account',
        proposals.map((one, at) => changeChoice('data-enrich', one, at)),
      ),
      group('People', contactProposals.map(contactChoice)),
      group(
        'Stays as you wrote it',
        kept.map(({ label, current }) => html`<p class="muted">${label}: ${current}</p>`),
      ),
    ],
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Apply', kind: 'primary', press: call('_zvEnrichApplyGo') }),
    ],
  });
  return 'review';
}

function ticked<Proposal>(mark: string, offered: readonly Proposal[]): Proposal[] {
  return offered.filter((_, at) => document.querySelector(`#zvEnrichPop [${mark}="${at}"]:checked`));
}

/** Tells whether anything was stored. What a document offers, it offers once: a refused apply leaves the review open, with its ticks. */
export async function _zvEnrichApplyGo(): Promise<boolean> {
  const { companyId, source, proposals, contactProposals } = _zvEnrichState;
  const fields = Object.fromEntries(ticked('data-enrich', proposals).map(({ field, value }) => [field, value]));
  const people = ticked('data-enrichct', contactProposals);
  const { contacts, creates }: Required<Pick<Enrichment, 'contacts' | 'creates'>> = { contacts: {}, creates: [] };
  for (const one of people) {
    if (one.create) creates.push(one.person);
    else (contacts[one.contactId] ??= {})[one.field] = one.value;
  }
  const review = document.querySelector<HTMLDialogElement>('#zvEnrichPop');
  if (!people.length && !Object.keys(fields).length) {
    review?.close();
    return false;
  }
  if (review) review.inert = true;
  const answer = await ask(applyEnrichment, { companyId, fields, contacts, creates, source: source || 'AI run' });
  if (review) review.inert = false;
  if (!answer.ok) {
    on.showToast({
      kind: 'error',
      ...(answer.error === noServer ? { title: 'Apply failed', msg: answer.error } : { title: answer.error || 'Apply failed' }),
    });
    return false;
  }
  review?.close();
  on.showToast({ kind: 'success', title: 'Account enriched', msg: answer.applied.map((name) => name.replace(/^company/, '')).join(', ') });
  inbox._zvPeopleInfoAt = {};
  // The server stores "12,5 Mio. €" as a number: what was ticked is not what is on file now.
  if (on._entityDetailState?.id === companyId) await on._entityReloadRecord();
  return true;
}
