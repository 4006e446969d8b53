import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { rewrite } from '#core/page/rewrite.ts';
import type { Stage } from '#insight/charts/shared/charts.ts';
import { dealsRetrospective, deliverability, leadFunnel, pipelineAnalytics, sendAnalytics } from '../../shared/analysis.ts';
import {
  dealTiles,
  drawHead,
  _epLeadFunnelSection,
  drawMail,
  drawNoMail,
  drawNothing,
  _epPipelineSection,
  mailTiles,
  skeleton,
} from './draw.ts';
import { page } from './state.ts';

/** Of two loads that run at once only the later one may store and draw. */
let loads = 0;

const mount = (): HTMLElement | null => document.getElementById('epMount');

function fillFunnel(id: string, stages: readonly Stage[]): void {
  const host = document.getElementById(id);
  if (!host) return;
  if (stages.some(({ value }) => value > 0)) on.zvChart.funnel(host, stages);
  else rewrite(host, html`Nothing has reached a stage yet.`);
}

/** Draws the page from what is known; false when it isn't open. */
export function _epRender(): boolean {
  const place = mount();
  if (!place) return false;
  const { _epData: sends, _dlvData: mail, _lfData: leads, pipeline, isLoading } = page;
  place.setAttribute('aria-busy', String(isLoading));
  rewrite(
    place,
    sends
      ? html`${drawHead(sends)}${sends.window.sends ? drawMail(sends) : drawNoMail()}${pipeline && _epPipelineSection(pipeline)}${leads && _epLeadFunnelSection(leads)}`
      : isLoading
        ? skeleton()
        : drawNothing(),
  );
  if (sends) on.zvChart.tiles(document.getElementById('zvaKpiMail'), mailTiles(sends, mail?.sending));
  if (sends && pipeline) {
    on.zvChart.tiles(document.getElementById('zvaKpiDeals'), dealTiles(pipeline));
    fillFunnel(
      'zvaFunnel',
      pipeline.funnel.map(({ stage, reached }) => ({ label: stage, value: reached })),
    );
  }
  if (sends && leads)
    fillFunnel(
      'zvaLeadFunnel',
      leads.stages.map(({ label, count }) => ({ label, value: count })),
    );
  on.zvChart.tips(place);
  return true;
}

/** DNS takes its time: the page stands without it, and is drawn again when the answer comes. */
export async function _dlvLoad(): Promise<void> {
  if (page._dlvBusy) return;
  page._dlvBusy = true;
  const answer = await ask(deliverability, { days: 30 });
  page._dlvBusy = false;
  page._dlvData = answer.ok ? answer : undefined;
  if (page._epData) _epRender();
}

export async function _epLoad(days?: number): Promise<void> {
  if (days) page._epDays = days;
  const load = ++loads;
  page.isLoading = true;
  _epRender();
  void _dlvLoad();
  const scope = { days: page._epDays, seq: page._epSeq, acct: page._epAcct };
  const others = Promise.all([
    ask(leadFunnel, {}),
    ask(pipelineAnalytics, { days: page._epDays }),
    ask(dealsRetrospective, { days: page._epDays }),
  ]);
  const sends = await ask(sendAnalytics, scope);
  if (load !== loads) return;
  page._epData = sends.ok ? sends : undefined;
  page.trouble = sends.ok ? '' : sends.error;
  if (page._epData) _epRender();
  const [leads, pipeline, reasons] = await others;
  if (load !== loads) return;
  page._lfData = leads.ok ? leads : undefined;
  page.pipeline = pipeline.ok ? pipeline : undefined;
  page._retroData = reasons.ok ? reasons : undefined;
  page.isLoading = false;
  _epRender();
}

export function _epSetSeq(value: string): void {
  page._epSeq = value;
  void _epLoad();
}

export function _epSetAcct(value: string): void {
  page._epAcct = value;
  void _epLoad();
}

export async function _epSync(pressed: HTMLButtonElement): Promise<void> {
  await on._trackSync(pressed);
  await Promise.all([on._trackListRender('trkBody', ''), _epLoad()]);
}
