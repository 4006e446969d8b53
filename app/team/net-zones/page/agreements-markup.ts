import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { badge, button, checkbox, field, iconButton, pill, sectionHead, textArea } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { waitsOn, type Agreement } from '../shared/change.ts';
import type { Detail } from '../shared/net-zone.ts';

const allIsWell =
  'Every change on this zone is signed by the computer that made it and linked to that person’s change before it. Nothing is missing, altered or out of order.';

const when = (at: string): string => new Date(at).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });

export function bar({ check, problems, agreements, me }: Detail): Html {
  const troubles = [...check.problems, ...problems.map(({ why }) => why)];
  const waiting = agreements.filter((agreement) => waitsOn(agreement, me)).length;
  const verdict = troubles.length
    ? html`<span class="nz-trouble" title="${troubles.join('\n')}">⚠ history: ${troubles.length} to look at</span>`
    : html`<span class="nz-good" title="${allIsWell}">✓ history checks (${check.total} signed)</span>`;
  return html`${verdict}${button({ label: 'Agreements', kind: 'line', small: true, press: call('_zvNzAgreeToggle') })}${waiting > 0 && badge(waiting)}`;
}

export function panel(): Html {
  const close = iconButton({ label: 'Close', icon: 'close', small: true, press: call('_zvNzAgreeToggle') });
  return html`<aside id="zvNzAgreePanel" aria-label="Agreements" hidden>
    ${sectionHead({ title: 'Agreements', actions: close })}
    <p class="nz-quiet">Each person agrees with their own computer’s signature to the exact wording. Change the wording and the agreements given are cleared. When everyone needed has agreed, it is locked.</p>
    <div id="zvNzAgreeForm"></div><div id="zvNzAgreeCards"></div><div id="zvNzAgreeHistory"></div>
  </aside>`;
}

function wordingFields({ title = '', text = '' }: Partial<Agreement> = {}): Html {
  return html`${field({ label: 'Title', name: 'title', value: title, over: true, more: { maxlength: 160 } })}
    ${textArea({ label: 'Wording', name: 'text', value: text, over: true, rows: 5 })}`;
}

export function proposal({ everyone, names }: Detail, isShown: boolean): Html {
  if (!isShown) return button({ label: '+ Propose an agreement', kind: 'line', press: call('_zvNzAgreeForm', true) });
  return html`<div class="nz-agreement">${wordingFields()}
    ${checkbox({ label: 'Take the wording from the shared pricing', name: 'fromPricing' })}
    <p class="nz-quiet">Who has to agree</p>
    ${everyone.map((address) => checkbox({ label: names[address] ?? address, name: 'need', value: address, checked: true }))}
    <div class="nz-line nz-ends">${button({ label: 'Cancel', small: true, press: call('_zvNzAgreeForm', false) })}
      ${button({ label: 'Propose', kind: 'primary', small: true, press: call('_zvNzAgreeNew', element) })}</div>
  </div>`;
}

function rewording(agreement: Agreement): Html {
  return html`<div class="nz-agreement">${wordingFields(agreement)}
    <div class="nz-line nz-ends">${button({ label: 'Cancel', small: true, press: call('_zvNzAgreeEdit', '') })}
      ${button({ label: 'Save wording', kind: 'primary', small: true, press: call('_zvNzAgreeEditSave', agreement.id, element) })}</div>
  </div>`;
}

function agreementCard(agreement: Agreement, { me, names }: Detail): Html {
  const { id, title, text, by, version, hash, lockedAt, signs, needList, signedCount, needCount, history } = agreement;
  return html`<div class="nz-agreement">
    <div class="nz-line"><b class="nz-words">${title}</b>${lockedAt ? pill('Locked', 'green') : pill(`${signedCount} of ${needCount} agreed`, 'amber')}</div>
    <p class="nz-wording">${text}</p>
    ${needList.map((address) => html`<p class="${signs[address] ? 'nz-good' : 'nz-quiet'}">${names[address] ?? address} ${signs[address] ? 'agreed' : 'has not agreed yet'}</p>`)}
    <details class="nz-quiet"><summary>Version ${version} · proposed by ${names[by] ?? by}</summary>
      ${history.map((line) => html`<p>${when(line.at)} · ${line.by} ${line.did}</p>`)}</details>
    ${waitsOn(agreement, me) && by !== me && html`<p class="nz-quiet">Not like this? Write it on the page: ${names[by] ?? by} can change the wording.</p>`}
    <div class="nz-line nz-ends">${!lockedAt && by === me && button({ label: 'Change the wording', small: true, press: call('_zvNzAgreeEdit', id) })}
      ${waitsOn(agreement, me) && button({ label: 'Agree', kind: 'primary', small: true, press: call('_zvNzAgreeSign', id, hash, element) })}</div>
  </div>`;
}

export function cards(detail: Detail, editing: string): Html {
  if (!detail.agreements.length) return html`<p class="nz-quiet">No agreements on this zone yet.</p>`;
  return html`${detail.agreements.map((agreement) => (agreement.id === editing ? rewording(agreement) : agreementCard(agreement, detail)))}`;
}

export function historySection({ check, problems, waitingChanges }: Detail): Html {
  const people = counted(check.people.length, 'person', 'people');
  const troubles = [...check.problems, ...problems.slice(-5).map(({ at, why }) => `${when(at)} · ${why}`)];
  return html`${sectionHead({ title: 'History' })}
    ${check.ok && html`<p class="nz-good">✓ ${check.total} changes from ${people}, each signed by the computer that made it and in order. Nothing missing or altered.</p>`}
    ${troubles.map((trouble) => html`<p class="nz-trouble">⚠ ${trouble}</p>`)}
    ${waitingChanges > 0 && html`<p class="nz-quiet">${counted(waitingChanges, 'change')} waiting for the list of who is on the zone.</p>`}`;
}
