import { ask } from '#core/page/ask.ts';
import { place } from '#core/page/frame.ts';
import { call, expose, on, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { iconButton } from '#core/page/kit.ts';
import { panel } from '#core/page/panels.ts';
import { ownerStatus } from '../shared/owner-routes.ts';
import * as handlers from './handlers.ts';
import './system-message.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

// What everybody is told, or no longer, comes while the home page stands open. The owner may be writing there.
wrap('onEvent', 'the system message', (before) => (event) => {
  if (event.type === 'config_changed' && !on._sysMsgOwner) void on._renderSystemMessage();
  before(event);
});

/** On the owner's install alone, there is a way to the console. */
async function offerConsole(): Promise<void> {
  const status = await ask(ownerStatus, {});
  if (!status.ok || !status.ownerCapable) return;
  panel({
    key: 'owner',
    label: 'Owner',
    icon: 'gauge',
    async open(into) {
      if (!into.querySelector('#ownerDashMount')) into.innerHTML = html`<div id="ownerDashMount"></div>`.text;
      await on.loadOwnerDashboard();
    },
  });
  place('topTools').insertAdjacentHTML(
    'afterbegin',
    iconButton({ label: 'Owner', icon: 'gauge', press: call('goPanel', 'owner'), more: { id: 'ownerDashNav' } }).text,
  );
}
void offerConsole();
