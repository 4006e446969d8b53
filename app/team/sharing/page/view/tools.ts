// The buttons and forms that lead to what can be done in a shared view.
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, openMenu, row, select, type MenuEntry } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _roomEntityCtx, type RoomContext } from './context.ts';

const activityKinds = Object.entries({ meeting: 'Meeting', call: 'Call', email: 'Email', demo: 'Demo', site_visit: 'Site visit' });

export function roomTools(context: RoomContext): Html {
  const { room } = context;
  const url = firstText(_roomEntityCtx(context).record, 'companyUrl', 'url', 'website');
  return html`<div class="room-bar"><b class="cut grow">${room.title}</b>
    ${button({ label: 'Add', icon: 'plus', small: true, press: call('_roomAddMenu', element, room.id) })}
    ${button({ label: 'Edit account info', small: true, press: call('_roomEditAccount', room.id) })}
    ${button({ label: 'AI insights', small: true, press: call('_roomAiInsights', room.id) })}
    ${button({ label: 'Ask AI', small: true, press: call('_roomChatOpen', room.id) })}
    ${url && button({ label: 'Audit website', small: true, press: call('_roomRunLighthouse', room.id, url, element) })}</div>`;
}

/** What a card says, without the forms, buttons and faces in it. */
function wordsIn(body: HTMLElement): string {
  const copy = body.cloneNode(true) as HTMLElement;
  for (const one of copy.querySelectorAll('.btn, .field, .tick, .empty, [role=tablist], [role=tab], .unseen, [aria-hidden=true]'))
    one.remove();
  // Its lines stand apart only where it is laid out.
  body.after(copy);
  const text = copy.innerText.trim();
  copy.remove();
  return text;
}

export function _roomAddMenu(pressed: Element, roomId: string): void {
  const pieces = [...(on._entityDetailState?.mountEl?.querySelectorAll('.card[data-edkey]') ?? [])].flatMap((card): MenuEntry[] => {
    const label = card.querySelector('h2')?.textContent.trim();
    const body = card.querySelector<HTMLElement>('.card-body');
    const text = body ? wordsIn(body) : '';
    return label && text ? [{ label, run: () => on._roomShareCardPiece(roomId, label, text) }] : [];
  });
  const entries: MenuEntry[] = [
    { label: 'Note…', run: () => on._roomAddNote(roomId) },
    { label: 'Opportunity…', run: () => on._roomAddLightOpp(roomId) },
    { label: 'Contacts to a sequence…', run: () => on._roomEnrollSeq(roomId) },
  ];
  openMenu(pressed, pieces.length ? [...entries, { heading: 'A note from a card' }, ...pieces] : entries, 'Add', 'end');
}

/** What was logged in the room, the latest first, and the form for more. The user's own to-dos stay out of it. */
export function roomActivities({ room: { id }, shared }: RoomContext): Html {
  const rows = shared
    .filter(({ entityType }) => entityType === 'activity')
    .map(({ payload = {}, label = '' }) => ({ payload, label, day: firstText(payload, 'date', 'createdAt') }))
    .sort((a, b) => b.day.localeCompare(a.day))
    .map(({ payload, label, day }) => {
      const detail = [capital(firstText(payload, 'activityType').replaceAll('_', ' ')), firstText(payload, 'author')]
        .filter(Boolean)
        .join(' · ');
      return row({ title: firstText(payload, 'subject', 'title') || label, detail, detailFigure: nearDay(day) });
    });
  const choices = activityKinds.map(([value, label]) => ({ value, label }));
  return html`${rows.length ? rows : empty({ text: 'Nothing logged yet.' })}<div class="room-line">
    ${field({ label: 'What happened', bare: true, more: { id: `rmActSubj_${id}`, placeholder: 'What happened' } })}
    ${select({ label: 'Type', bare: true, choices, more: { id: `rmActType_${id}` } })}
    ${field({ label: 'Date', bare: true, type: 'date', more: { id: `rmActDate_${id}` } })}
    ${button({ label: 'Log', small: true, press: call('_roomAddActivity', id) })}</div>`;
}
