import { call, checked, element, event, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, figure, pill, sectionHead, textArea, toggle, tryAgain } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { isSellerPageUp, type SellerDocument, type SellerMessage } from '../../shared/seller-page.ts';
import { _szState, drafts, type SellerCard } from './state.ts';
import './seller-card.css';

function pageHtml(key: string, card: SellerCard): Html {
  const { room, loading, unread } = card;
  if (unread)
    return empty({
      text: `Nobody could say whether their page is up: ${unread}`,
      action: tryAgain(call('_zvCardRefresh', ['seller_zone'])),
      alert: true,
    });
  const publish = (label: string, kind: 'line' | 'quiet'): Html =>
    button({ label: loading ? 'Publishing…' : label, small: true, kind, disabled: loading, press: call('_szPublish', key, element) });
  if (!isSellerPageUp(room)) {
    const down = room?.unpublishedAt && `It was taken down on ${nearDay(room.unpublishedAt)}. `;
    const text = `${down || ''}A page for the seller follows the sale by itself.`;
    return empty({ text, action: publish(down ? 'Publish it again' : 'Publish their page', 'line') });
  }
  const { url = '', publishedAt, activity = 0, stillOpen } = room ?? {};
  return html`<div class="seller-page"><span>${pill('Live', 'green')}</span><a class="cut" href="${url}" onclick="${call('_roomLookAt', url, event)}">${url}</a>
      <span class="muted sm">${[publishedAt && `published ${nearDay(publishedAt)}`, activity > 0 && `opened or answered ${counted(activity, 'time')}`].filter(Boolean).join(' · ')}</span></div>
    ${stillOpen && html`<p class="seller-form late" role="alert">The page still opens, though it was taken down: ${stillOpen} It closes as soon as the service answers.</p>`}
    <div class="seller-acts">${button({ label: 'Email it to the seller', icon: 'mail', small: true, press: call('_szEmail', key) })}${publish('Publish again', 'quiet')}
      <span class="grow"></span>${button({ label: 'Take it down', small: true, kind: 'danger', press: call('_szUnpublish', key) })}</div>`;
}

function settingsHtml(key: string, { settings }: SellerCard): Html {
  const password = drafts[key]?.password ?? settings.password;
  return html`${field({
    label: 'Access code',
    value: password,
    hint: password ? undefined : 'Without one, anyone with the link opens the page.',
    input: call('_szTyped', key, 'password', value),
    change: call('_szCode', key),
    more: { id: `szCode_${key}`, maxlength: 100 },
  })}
    ${toggle({ label: 'The seller may answer buyers’ questions', checked: settings.canAnswer, change: call('_szMayAnswer', key, checked) })}`;
}

const noteHtml = ({ from, text, at }: SellerMessage): Html =>
  html`<p class="seller-said"><span class="muted sm">${from === 'agent' ? 'You' : 'The seller'} ${figure(nearDay(at))}</span><span>${text}</span></p>`;

const lastShown = 6;

function threadHtml(key: string, { thread }: SellerCard): Html {
  const earlier = thread.slice(0, -lastShown);
  return html`${sectionHead({ title: 'Notes', count: thread.length || undefined })}
    ${earlier.length > 0 && html`<details class="seller-earlier"><summary>${earlier.length} earlier</summary>${earlier.map(noteHtml)}</details>`}
    ${thread.slice(-lastShown).map(noteHtml)}
    <div class="seller-form">${textArea({ label: 'A note to the seller', bare: true, rows: 2, value: drafts[key]?.note, input: call('_szTyped', key, 'note', value), more: { id: `szNote_${key}`, 'data-kept': '', maxlength: 4000, placeholder: 'A note to the seller, dated today' } })}</div>
    <div class="seller-acts"><span class="grow"></span>${button({ label: 'Send the note', small: true, press: call('_szNote', key, element) })}</div>`;
}

function docHtml(key: string, isOn: boolean, { id, name, at, from, ok }: SellerDocument): Html {
  const why = ok
    ? [from === 'home' && 'filed on the home', at && nearDay(at)].filter(Boolean).join(' · ')
    : 'the page can’t open this kind, or it is too large';
  const box = checkbox({
    label: name,
    checked: isOn,
    value: id,
    disabled: !ok,
    change: call('_szTicked', key),
    more: { class: `chk szDoc_${key}` },
  });
  return html`<div class="seller-doc">${box}<span class="muted sm cut">${why}</span></div>`;
}

function docsHtml(key: string, { docs }: SellerCard): Html {
  if (!docs.length) return html``;
  const picked = drafts[key]?.docs;
  return html`${sectionHead({ title: 'Documents', count: docs.filter(({ shared }) => shared).length || undefined })}
    ${docs.map((document) => docHtml(key, picked?.includes(document.id) ?? document.shared, document))}
    <div class="seller-acts"><span class="grow"></span>${button({ label: 'Share what is ticked', small: true, disabled: !picked, press: call('_szDocs', key), more: { id: `szShare_${key}` } })}</div>`;
}

export function cardHtml(key: string): Html {
  const card = _szState[key];
  if (!card) return html``;
  return html`${pageHtml(key, card)}<div class="seller-form">${settingsHtml(key, card)}</div>${threadHtml(key, card)}${docsHtml(key, card)}`;
}
