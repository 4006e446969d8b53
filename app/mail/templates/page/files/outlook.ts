/** A record's mail in the Outlook program on this computer: found there, opened there, or brought into its history. */
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, icon, row, waitingRows } from '#core/page/kit.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { type OutlookMail, outlookImportRoute } from '#mail/mailbox/shared/import.ts';
import { openInOutlook, searchOutlook } from '../../shared/message-files.ts';
import { byId, openForm } from '../forms.ts';

export let _lastOutlookResults: { emails: OutlookMail[]; domain: string } | null = null;

interface Correspondent {
  address: string;
  domain: string;
}

/** The domain of the open record's website. */
const siteOf = (): string => ownDomain(firstText(on._entityDetailState?.record ?? {}, 'companyUrl', 'url'));

/** Whom the open record's mail is with: a person's address, or everybody at a company's domain. */
function correspondent(): Correspondent {
  const { type, record = {} } = on._entityDetailState ?? {};
  const address = type === 'company' ? '' : firstText(record, 'email').toLowerCase();
  return { address, domain: address ? '' : siteOf() };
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

async function listMail(wanted: Correspondent): Promise<void> {
  _lastOutlookResults = null;
  const site = siteOf();
  const colleagues =
    Boolean(wanted.address && site) && button({ label: `Everybody at ${site}`, kind: 'quiet', press: call('loadContactOutlookEmails') });
  const actions = html`${colleagues}${button({ label: 'Close', press: call('_dialogClose', element) })}
    ${button({ label: 'Import to history', kind: 'primary', press: call('importOutlookToHistory'), more: { id: 'outlookImportBtn' } })}`;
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

export const _outlookSearch = (): Promise<void> => listMail(correspondent());

/** The mail with everybody at the open contact's company, by the domain of their website. */
export async function loadContactOutlookEmails(): Promise<void> {
  if (siteOf()) await listMail({ address: '', domain: siteOf() });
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
  const emails = theirs.length && !domain ? theirs : all;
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
