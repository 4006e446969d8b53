import { ask } from '#core/page/ask.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, field, iconButton, textArea } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { headingOf } from '../../shared/metric-lines.ts';
import { type DealMetrics, dealMetrics, type ProductMetrics, productMetrics } from '../../shared/pricing-routes.ts';
import { questionsOf } from './rows.ts';
import { resumeTyped } from './unsaved.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** The pricing metrics of a product or a deal; null when they could not be read. */
    pm?: ProductMetrics | DealMetrics | null;
  }
}

function foot(message: string, save: Html): Html {
  return html`<div class="card-foot"><span id="${message}" class="pm-said" role="status"></span><span class="grow"></span>${save}</div>`;
}

function productCard(id: string, metrics: readonly string[]): Html {
  const placeholder = '## Sites\nHow many sites\nHow many rooms each';
  const text = textArea({
    label: 'Metrics, one a line',
    bare: true,
    value: metrics.join('\n'),
    rows: Math.max(5, metrics.length + 1),
    more: { id: `pmProdTa_${id}`, placeholder, oninput: call('_pmTyped', id) },
  });
  const save = button({ label: 'Save', small: true, press: call('_pmProductSave', id, element) });
  return html`<div class="pm-list">${text}<p class="muted">What a quote needs answered, one question a line. A line that begins with ## is a heading.</p></div>${foot(`pmProdMsg_${id}`, save)}`;
}

function answerCell(id: string, metric: string, { values, valuesMeta }: DealMetrics): Html {
  const { source, who = '', at = '' } = valuesMeta[metric] ?? {};
  const by =
    source === 'zone' &&
    html`<span class="grow"></span><span title="${[who, _cfDayOf(at)].filter(Boolean).join(', ')}">from the buyer</span>`;
  return field({
    label: metric,
    value: values[metric] ?? '',
    over: true,
    more: { class: 'pmOppVal', 'data-of': id, 'data-k': metric, oninput: call('_pmTyped', id), onkeydown: call('_pmOppKey', event) },
    ...(by && { end: by }),
  });
}

function dealCard(id: string, pm: DealMetrics): Html {
  const questions = questionsOf(pm);
  if (!questions.length) {
    const [product] = pm.products;
    const lead = product && button({ label: `Open ${product.name}`, small: true, press: call('_entityOpenLinked', 'product', product.id) });
    return empty({
      text: product ? 'Its products have no metrics yet.' : 'The deal names none of your products yet: choose one under Details.',
      ...(lead && { action: lead }),
    });
  }
  const cells = questions.map((line) => {
    const heading = headingOf(line);
    return heading === undefined ? answerCell(id, line, pm) : html`<h3>${heading}</h3>`;
  });
  return html`<div class="form">${cells}</div>${foot(`pmOppMsg_${id}`, button({ label: 'Save', small: true, press: call('_pmOppSave', id, element) }))}`;
}

registerSection({
  type: 'pricing_metrics',
  label: 'Pricing metrics',
  desc: 'What a quote needs answered: the questions of a product, the answers on a deal',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 4 },
  fits: ['product', 'opportunity'],
  async loadEntity({ mode, type, id }) {
    if (mode === 'room' || !id || !/^(product|opportunity)$/.test(type)) return {};
    const answer = type === 'product' ? await ask(productMetrics, { productId: id }) : await ask(dealMetrics, { opportunityId: id });
    return { pm: answer.ok ? answer : null };
  },
  headerActions({ pm, type, id, mode, ...context }) {
    if (!pm || mode === 'room' || on._isMirror(context)) return '';
    const load = type === 'product' && [
      iconButton({ label: 'Paste a list', icon: 'addlist', small: true, press: call('_pmImportPaste', id) }),
      iconButton({ label: 'Load from a file', icon: 'upload', small: true, press: call('_pmImportPick', id) }),
    ];
    const take = ('metrics' in pm ? pm.metrics : questionsOf(pm)).length > 0 && [
      iconButton({ label: 'Copy as a table', icon: 'copy', small: true, press: call('_pmCopy', type, id) }),
      iconButton({ label: 'Export for a spreadsheet', icon: 'download', small: true, press: call('_pmExport', type, id) }),
    ];
    return html`${load}${take}`;
  },
  renderEntity({ pm, id }) {
    if (pm === undefined) return '';
    if (!pm) return unread('Pricing metrics', 'pricing_metrics');
    return 'metrics' in pm ? productCard(id, pm.metrics) : dealCard(id, pm);
  },
  afterRender: ({ id }, root) => resumeTyped(id, root),
});
