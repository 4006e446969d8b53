import { ask, noServer } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, openDialog } from '#core/page/kit.ts';
import { leadFunnel } from '#insight/reports/shared/analysis.ts';

export async function openLeadFunnel(): Promise<void> {
  const dialog = openDialog({
    id: 'leadFunnelModal',
    title: 'Lead funnel',
    width: 720,
    body: html`<div id="leadFunnelBody">${empty({ text: 'Loading funnel…' })}</div>`,
  });
  const answer = await ask(leadFunnel, {});
  const text = !answer.ok && answer.error === noServer ? `Error: ${noServer}` : 'Could not load funnel.';
  dialog.querySelector('#leadFunnelBody')!.innerHTML = String((answer.ok && on._renderLeadFunnel(answer)) || empty({ text, alert: true }));
}
