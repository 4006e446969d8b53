import './requests.css';
import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, field, row, sectionHead, tryAgain } from '#core/page/kit.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type AddedAgain, allowPerson, type ListedRequest, privacyStatus } from '../shared/privacy.ts';
import { _zvPrivacyDue, retentionForm } from './due.ts';
import { note } from './parts.ts';

const when = localFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });
const kinds: Record<ListedRequest['kind'], string> = { export: 'Copy saved', erase: 'Erased', retention: 'Erased after the period' };

function cardHtml(): Html {
  return card({
    title: 'Privacy requests and retention',
    more: { id: 'zvPrivacyCard' },
    body: html`${note('When a person asks what you hold about them, or asks to be erased, answer it here. Set how long people you no longer deal with are kept.')}
      ${sectionHead({ title: 'A person’s request' })}
      <form class="priv-form" onsubmit="${call('_zvPrivacyFind', event)}">
        ${field({ label: 'Name or email address', bare: true, type: 'search', more: { id: 'zvPrivQ', placeholder: 'Name or email address' } })}
        ${button({ label: 'Find', kind: 'line', more: { type: 'submit' } })}
      </form>
      <div id="zvPrivHits"></div>
      <div id="zvPrivRep"></div>
      ${sectionHead({ title: 'Retention' })}
      <div id="zvPrivRet"></div>
      <div id="zvPrivDue"></div>
      <div id="zvPrivBack"></div>
      <div id="zvPrivLeft"></div>
      ${sectionHead({ title: 'Requests handled' })}
      <div id="zvPrivReqs"></div>`,
  });
}

/** Puts the card above the log of the Privacy page, or brings it up to date. */
export async function _zvPrivacyMount(): Promise<void> {
  if (!document.getElementById('zvPrivacyCard')) {
    const log = document.getElementById('privLog')?.closest('[class*="card"]');
    if (!log) return;
    log.insertAdjacentHTML('beforebegin', cardHtml().text);
  }
  await _zvPrivacyLoad();
}

function againRow({ type, id, name, email, erasedAt }: AddedAgain): Html {
  return row({
    title: name || email,
    detail: `Erased ${nearDay(erasedAt)}, and not to be contacted`,
    press: call('_zvPrivacyOpen', type, id, email),
    actions: button({ label: 'Allow again', small: true, press: call('_zvPrivacyAllow', id) }),
  });
}

function leftRow({ type, id, name, email, erasedAt }: AddedAgain): Html {
  return row({
    title: name || email,
    detail: `Erased on request ${nearDay(erasedAt)}. Mail or notes on this computer still name them.`,
    actions: button({ label: 'See what is held', small: true, press: call('_zvPrivacyOpen', type, id, email) }),
  });
}

function requestRow({ id, kind, at, by, people, ref, deleted, blanked, scrubbed, left }: ListedRequest): Html {
  const counts = kind === 'export' ? '' : `${deleted} deleted, ${blanked} emptied, ${scrubbed} edited${left ? `, ${left} left` : ''}`;
  const details = [by === 'retention' && 'by the retention rule', ref, counts, `Receipt ${id}`].filter(Boolean).join(' · ');
  return row({ title: `${kinds[kind]}${people > 1 ? ` (${people} records)` : ''}`, detail: details, figure: when.format(new Date(at)) });
}

export async function _zvPrivacyLoad(): Promise<void> {
  const answer = await ask(privacyStatus, {});
  if (!answer.ok)
    return drawInto(
      'zvPrivRet',
      html`<div class="priv-line"><span class="late">${answer.error}</span>${tryAgain(call('_zvPrivacyLoad'))}</div>`,
    );
  const { readded, left, requests } = answer;
  drawInto('zvPrivRet', retentionForm(answer));
  drawInto(
    'zvPrivBack',
    readded.length ? html`${sectionHead({ title: 'Added again after an erase', count: readded.length })}${readded.map(againRow)}` : html``,
  );
  drawInto(
    'zvPrivLeft',
    left.length ? html`${sectionHead({ title: 'Erased, and still named here', count: left.length })}${left.map(leftRow)}` : html``,
  );
  drawInto('zvPrivReqs', requests.length ? html`${requests.map(requestRow)}` : note('None yet.'));
  if (answer.retention.months) await _zvPrivacyDue();
  else drawInto('zvPrivDue', html``);
}

export async function _zvPrivacyAllow(id: string): Promise<void> {
  const answer = await ask(allowPerson, { id });
  if (!answer.ok) on.showToast({ kind: 'error', title: 'Could not allow them again', msg: answer.error });
  await _zvPrivacyLoad();
}
