// The builder's form, drawn from the zone as last published, and what a publish sends of it.
import { dataAddress } from '#core/page/data-address.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, pill, partHead, select, textArea } from '#core/page/kit.ts';
import type { PublishBody, ZoneSections } from '#zones/hub/shared/payload.ts';
import { closesAt, isLive } from '#zones/hub/shared/zone.ts';
import { customerZone } from '../shared/ask/rules.ts';
import { agendaText, projection } from '../shared/blocks.ts';
import { _roomDefaultTitle } from '../shared/title.ts';
import { askedHtml } from './asked.ts';
import { _rbPeople, _rbTeamSeen, peopleBlock, team, teamReaders } from './people.ts';
import { productRow } from './suggest.ts';
import { buyerTemplateRow, templateRow } from './templates.ts';
import { _roomBlocks, _roomState, boxes, byId, chooseFile, ownLogo, tell, zoneKey } from './state.ts';

const largestLogo = 300 * 1024;
const mostOfTeam = 25;
const kept = { placeholder: 'unchanged — type to replace, leave empty to keep', label: '✕ Remove password' };
const removed = { placeholder: 'password will be REMOVED on publish — anyone with the link can open', label: '↩ Keep password' };

function box(id: string, label: string, value = '', type = 'text'): Html {
  return field({ label, value, type, more: { id } });
}

function logoBox(id: string, label: string, value = ''): Html {
  const end = html`<img id="${id}Prev" class="rb-logo" alt="" hidden />${button({ label: 'Upload', small: true, press: call('_roomLogoUpload', id) })}`;
  return field({ label, value, end, input: call('_roomLogoSync', id), more: { id, placeholder: 'https://…' } });
}

function readerChoice(): Html {
  const choices = [{ value: '', label: 'Anyone with the link' }];
  return select({ label: 'Preview as', bare: true, choices, change: call('_rbLiveKick', true), more: { id: 'rbPvAs' } });
}

/** The page as it will be, following what is typed; beside an inline form it has a head of its own. */
function liveSide(): Html {
  const { inline, live } = _roomState;
  const note = html`<p id="rbLiveNote"></p>`;
  if (!inline) return html`<iframe id="rbLive" title="Live preview"></iframe>${note}`;
  if (!live) return html``;
  return html`<div class="rb-beside"><header class="rb-top"><b class="caps">LIVE PREVIEW</b>
      <span class="sm muted grow" title="Click a card title on their page to edit that block">Their page as you type. Click a card title on it to edit that block.</span>
      ${readerChoice()}${button({ label: 'Refresh', small: true, press: call('_rbLiveKick', true) })}</header>
    <iframe id="rbLive" title="Their page, as they will see it"></iframe>${note}</div>`;
}

function head(): Html {
  const { pf, entityType, inline, live: besideForm } = _roomState;
  const live = pf.room !== undefined && isLive(pf.room);
  const up = closesAt(pf.room ?? {}) < Date.now() ? pill('Expired', 'amber') : pill('Live', 'green');
  return html`<header class="rb-top">${!inline && html`${button({ label: 'Back', press: call('_roomBuilderBack') })}<h1 class="cut">${pf.about ?? pf.company?.name}</h1>`}
    ${live ? up : pill(pf.room ? 'Unpublished' : 'Not published yet', 'muted')}<span id="rbDraftStatus" role="status"></span><span class="grow"></span>
    ${!inline && button({ label: 'All zones', press: call('_roomBuilderToShares') })}
    ${!besideForm && readerChoice()}
    ${button({ label: 'Preview', press: call('_rbPreviewPop', element) })}${button({ label: 'Full screen', press: call('_roomPreview') })}
    ${button({ label: 'Save draft', press: call('_rbDraftSaveNow', true) })}
    ${live && html`${button({ label: 'Copy link', press: call('_roomCopyLink', pf.room?.url ?? '') })}${button({ label: 'Unpublish', kind: 'danger', press: call('_roomUnpublish') })}`}
    ${button({ label: live && entityType === 'buyer_zone' ? 'Update the Rudi Zadu' : 'Publish', kind: 'primary', press: call('_roomPublish', element) })}</header><p id="rbPopNote" role="status"></p>`;
}

export function formHtml(): Html {
  const { pf, entityType, variant } = _roomState;
  const { content = {}, passwordSet, expiresAt } = pf.room ?? {};
  const password = field({
    label: 'Password',
    type: 'password',
    end: passwordSet ? button({ label: kept.label, kind: 'danger', small: true, press: call('_roomPwClear', element) }) : undefined,
    more: {
      id: 'roomPassword',
      autocomplete: 'new-password',
      placeholder: passwordSet ? kept.placeholder : 'none — anyone with the link can open',
    },
  });
  return html`${head()}<div class="rb-sides"><div id="rbLeft"><div id="rbDraftBanner" hidden></div><input type="hidden" id="rbBasedOn" value="${pf.room?.content?.publishedAt}" />
    ${box('roomTitle', 'Title', entityType === 'buyer_zone' ? pf.room?.title || pf.company?.name : _roomDefaultTitle(pf, variant))}
    ${partHead({ title: 'The page', actions: button({ label: 'Add a block', icon: 'plus', kind: 'line', small: true, press: call('_rbAddMenu', element) }) })}
    ${entityType === 'buyer_zone' ? buyerTemplateRow() : templateRow()}<div id="rbCanvas"></div><div id="rbAsked">${askedHtml()}</div>${productRow()}${peopleBlock()}
    ${textArea({ label: 'More teammates', over: true, rows: 2, more: { id: 'roomTeam', placeholder: 'Name | role | email, one a line' } })}
    ${box('roomPhone', 'Your phone', content.sharedBy?.phone, 'tel')}
    ${partHead({ title: 'Goal' })}${box('roomGoalLabel', 'Goal', content.goal?.label)}${box('roomGoalDate', 'By', content.goal?.date, 'date')}
    ${textArea({ label: 'Agenda', over: true, value: agendaText(content), more: { id: 'roomAgenda', placeholder: 'Time | topic | who, one a line' } })}
    ${partHead({ title: 'Look' })}${logoBox('roomLogoMine', 'Your logo', ownLogo(pf))}${logoBox('roomLogoTheirs', 'Their logo', content.logoTheirs)}
    ${field({ label: 'Accent color', value: content.accent, more: { id: 'roomAccent', placeholder: '#1a7f5a' } })}<div id="rbLooks">${on._zvZoneLookRow(content)}</div>
    ${pf.room && customerZone(pf.room) && html`${partHead({ title: 'Beside the page' })}${on._zvZoneAskRow(pf.room)}${on._zvZoneCampRow(pf.room, pf.room)}`}
    ${partHead({ title: 'Access' })}${password}${box('roomExpires', 'Link expires', expiresAt?.slice(0, 10), 'date')}
    ${box('roomPrivacy', 'Privacy policy', content.privacyPolicy)}${box('roomPrivacyUrl', 'Privacy link', content.privacyUrl)}${box('roomPrivacyLabel', 'Its label', content.privacyLabel)}
    </div>${liveSide()}</div>`;
}

export function _roomLogoSync(inputId: string): void {
  const address = byId(inputId)?.value.trim() ?? '';
  const picture = byId<HTMLImageElement>(`${inputId}Prev`);
  if (!picture) return;
  picture.hidden = !/^(https?:\/\/|data:image\/)/i.test(address);
  if (picture.hidden) picture.removeAttribute('src');
  else picture.src = address;
}

export function syncForm(): void {
  _roomLogoSync('roomLogoMine');
  _roomLogoSync('roomLogoTheirs');
  on._rbPeopleCounts();
  on._rbRender();
}

export function _roomLogoUpload(inputId: string): void {
  const input = byId(inputId);
  chooseFile('image/png,image/jpeg,image/gif,image/webp,image/svg+xml', async (file) => {
    if (file.size > largestLogo) return tell('warn', 'Image too large', 'Pick one ≤ ~300KB — a square PNG or SVG is ideal.');
    const address = await dataAddress(file).catch(() => undefined);
    if (address === undefined || !input?.isConnected) return tell('error', 'Upload failed');
    if (!address.startsWith('data:image/')) return tell('error', 'Not an image');
    input.value = address;
    input.dispatchEvent(new Event('input', { bubbles: true }));
    tell('success', 'Logo added', 'Publish to send it with the room.');
  });
}

/** A locked password box means that the next publish drops the password. */
export function _roomPwClear(pressed: HTMLElement): void {
  const input = byId('roomPassword');
  if (!input) return;
  const arms = !input.disabled;
  const { placeholder, label } = arms ? removed : kept;
  Object.assign(input, { disabled: arms, value: '', placeholder });
  pressed.textContent = label;
  pressed.classList.toggle('danger', !arms);
  pressed.classList.toggle('on', arms);
}

export function _roomBlocksPayload(contactIds: string[], partnerIds: string[]): ZoneSections {
  return projection(_roomBlocks, [...contactIds, ...partnerIds, ...teamReaders().map(({ id }) => id)]);
}

export function _roomCollectBody(): PublishBody {
  const typed = (id: string): string => byId(id)?.value.trim() ?? '';
  const contacts = _rbPeople();
  const partnerIds = boxes('.roomPartner:checked').map(({ value }) => value);
  const password = typed('roomPassword');
  const keepPassword = _roomState.pf.room?.passwordSet && !byId('roomPassword')?.disabled;
  return {
    ...zoneKey(),
    ..._roomBlocksPayload(
      contacts.map(({ id }) => id),
      partnerIds,
    ),
    ...(password ? { password } : keepPassword && { keepPassword }),
    title: typed('roomTitle'),
    basedOn: typed('rbBasedOn'),
    goalDate: typed('roomGoalDate'),
    goalLabel: typed('roomGoalLabel'),
    agendaText: typed('roomAgenda'),
    expiresAt: typed('roomExpires'),
    privacyPolicy: typed('roomPrivacy'),
    privacyUrl: typed('roomPrivacyUrl'),
    privacyLabel: typed('roomPrivacyLabel'),
    logoMine: typed('roomLogoMine'),
    logoTheirs: typed('roomLogoTheirs'),
    accent: typed('roomAccent'),
    phone: typed('roomPhone'),
    contacts,
    partnerIds,
    team: team().slice(0, mostOfTeam),
    teamSeen: _rbTeamSeen(),
    look: on._zvZoneLookVal(),
  };
}
