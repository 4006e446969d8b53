/** A record's mail in the Outlook program on this computer: found there, opened there, or brought into its history. */
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, icon, row, waitingRows } from '#core/page/kit.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { domOf } from '#core/shared/domain.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type OutlookMail, outlookImportRoute } from '#mail/mailbox/shared/import.ts';
import { openInOutlook, searchOutlook } from '../../shared/message-files.ts';
import { byId, openForm } from '../forms.ts';

export let _lastOutlookResults: { emails: OutlookMail[]; domain: string } | null = null;

/** Whom the open record's mail is with: a person's address, or a company's domain. */
function correspondent(): { address: string; domain: string } {
  const { type, record = {} } = on._entityDetailState ?? {};
  if (type === 'company') return { address: '', domain: domOf(firstText(record, 'companyUrl', 'url')) };
  return { address: firstText(record, 'email').toLowerCase(), domain: '' };
}

function mailRow({ folder = '', address, subject = '', sentAt = '' }: OutlookMail): Html {
  const more = { 'data-folder': folder, 'data-address': address, 'data-subject': subject };
  return row({
    mark: icon(folder === 'sent' ? 'send' : 'inbox'),
    title: subject || '(no subject)',
    detail: address,
    figure: nearDay(sentAt),
    actions: button({ label: 'Open', small: true, press: call('openOutlookEmail', element), more }),
  });
}

export async function _outlookSearch(): Promise<void> {
  const wanted = correspondent();
  _lastOutlookResults = null;
  const actions = [
    button({ label: 'Close', press: call('_dialogClose', element) }),
    button({ label: 'Import to history', kind: 'primary', press: call('importOutlookToHistory'), more: { id: 'outlookImportBtn' } }),
  ];
  const body = html`<div id="outlookResults">${waitingRows({ title: 'Asking Outlook…', rows: 3 })}</div>`;
  openForm({ id: 'outlookModal', title: 'In Outlook', width: 600, body, actions }).classList.add('pinned-foot');
  const place = byId('outlookResults');
  const answer = await ask(searchOutlook, wanted);
  if (!place?.isConnected) return;
  const emails = answer.ok ? answer.emails : [];
  _lastOutlookResults = { emails, domain: wanted.domain };
  const none = empty({
    text: answer.ok ? `Outlook has no mail with ${wanted.address || wanted.domain}.` : answer.error,
    alert: !answer.ok,
  });
  place.innerHTML = html`${emails.length ? emails.map(mailRow) : none}`.text;
}

export async function openOutlookEmail({ dataset }: HTMLElement): Promise<void> {
  const { folder = '', address = '', subject = '' } = dataset;
  const answer = await ask(openInOutlook, { folder, address, subject });
  if (!answer.ok) showToast({ kind: 'error', title: answer.error === noServer ? 'Could not reach Outlook.' : answer.error });
}

export async function importOutlookToHistory(): Promise<void> {
  const { emails: all = [], domain = '' } = _lastOutlookResults ?? {};
  if (!all.length) return void showToast({ kind: 'error', title: 'No emails to import' });
  const theirs = all.filter(({ address }) => address.toLowerCase() === correspondent().address);
  const emails = theirs.length ? theirs : all;
  const rest = atWork(byId<HTMLButtonElement>('outlookImportBtn'), '⏳ Importing…');
  const waiting = showToast({ kind: 'loading', title: `Importing ${emails.length} emails…`, persistent: true });
  const answer = await ask(outlookImportRoute, { emails, domain });
  dismissToast(waiting);
  rest();
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Import failed', msg: answer.error });
  const { created, skipped, unknown } = answer;
  const parts = [created && `${created} new`, skipped && `${skipped} duplicate`, unknown && `${unknown} no contact match`];
  showToast({ kind: 'success', title: 'Imported from Outlook', msg: parts.filter(Boolean).join(', ') || 'nothing to add' });
  await on.loadCompanyEmailHistory();
}
