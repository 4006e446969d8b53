// The window of a zone's series: its choices, its mails by person, and one mail at a time.
import { ask } from '#core/page/ask.ts';
import { expose, on, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { onPressBeside, openDialog, waitingRows } from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped } from '#core/page/questions.ts';
import { campaignSetup } from '../shared/campaign.ts';
import * as inside from './inside.ts';
import { draw, isTyped, state } from './state.ts';

type Own = typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(inside);

/** What the series does by itself, or in another window, shows at once, but under nobody's hands. */
async function follow(): Promise<void> {
  const { id } = state;
  const isFree = (): boolean => Boolean(state.id === id && state.setup?.campaign && !state.busy && !state.changing && !state.mail);
  if (!isFree() || !document.getElementById('zvZcModal')) return;
  const setup = await ask(campaignSetup, { id });
  if (!setup.ok || !isFree() || JSON.stringify(setup.campaign) === JSON.stringify(state.setup?.campaign)) return;
  state.setup = setup;
  draw();
}
wrap('onEvent', 'the open series', (before) => (event) => {
  before(event);
  if (event.type === 'data' && 'zone_campaign' in event.tables) void follow();
});

export async function open(id: string): Promise<void> {
  inside._zvZoneCampClose();
  Object.assign(state, { id, setup: undefined, error: '', busy: false, armed: false, changing: false, mail: undefined });
  const dialog = openDialog({
    id: 'zvZcModal',
    title: 'Email series',
    width: 860,
    body: html`<div id="zvZcBody">${waitingRows({ title: 'Reading the zone...', rows: 5 })}</div>`,
    actions: html`<div id="zvZcActs" class="zc-line"></div>`,
    closed: () => on._zvZoneCampRedraw(id),
  });
  keepsTyped(dialog, isTyped);
  onPressBeside(dialog, () => closeOrAsk(dialog, isTyped()));
  const setup = await ask(campaignSetup, { id }).catch((error: Error) => ({ ok: false as const, error: error.message }));
  if (state.id !== id || !dialog.isConnected) return;
  if (setup.ok) state.setup = setup;
  else state.error = setup.error || 'Could not read the zone.';
  draw();
}
