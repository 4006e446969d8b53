import { ask, noServer } from '#core/page/ask.ts';
import { html } from '#core/page/html.ts';
import { empty, openDialog } from '#core/page/kit.ts';
import { route, type Route } from '#core/shared/route.ts';
import { neighbours } from './neighbours.ts';

const leadFunnel: Route<object, { ok: true }> = route('GET', '/api/lead-funnel');

export async function openLeadFunnel(): Promise<void> {
  const dialog = openDialog({
    id: 'leadFunnelModal',
    title: 'Lead funnel',
    width: 720,
    body: html`<div id="leadFunnelBody">${empty({ text: 'Loading funnel…' })}</div>`,
  });
  const answer = await ask(leadFunnel, {});
  const text = !answer.ok && answer.error === noServer ? `Error: ${noServer}` : 'Could not load funnel.';
  dialog.querySelector('#leadFunnelBody')!.innerHTML = String(
    (answer.ok && neighbours._renderLeadFunnel?.(answer)) || empty({ text, alert: true }),
  );
}
