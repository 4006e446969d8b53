import { ask, noServer } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, openDialog, tryAgain } from '#core/page/kit.ts';
import { leadFunnel } from '#insight/reports/shared/analysis.ts';

export async function openLeadFunnel(): Promise<void> {
  openDialog({
    id: 'leadFunnelModal',
    title: 'Lead funnel',
    width: 720,
    body: html`<div id="leadFunnelBody">${empty({ text: 'Loading funnel…' })}</div>`,
  });
  await _leadFunnelLoad();
}

export async function _leadFunnelLoad(): Promise<void> {
  const answer = await ask(leadFunnel, {});
  const text = !answer.ok && answer.error === noServer ? `Error: ${noServer}` : 'Could not load funnel.';
  const failed = empty({ text, action: tryAgain(call('_leadFunnelLoad')), alert: true });
  drawInto('leadFunnelBody', (answer.ok && on._renderLeadFunnel(answer)) || failed);
}
