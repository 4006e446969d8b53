import { ask } from '#core/page/ask.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, empty, sectionHead } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import {
  companyDealRatings,
  companyRelationship,
  type AccountStanding,
  type DealRating,
  type PersonStanding,
} from '#outreach/engagement/shared/relationship-routes.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { companyAnalysis, type StoredAnalysis } from '../../shared/analysis.ts';
import { _fmtIcpFit, fitButton } from './fit.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    analysis?: StoredAnalysis | null;
    rel?: AccountStanding | null;
    deals?: { deals: DealRating[] } | null;
  }
}

interface Account {
  companyId: string;
  name: string;
  url: string;
}
function accountOf({ id, record }: CardContext): Account {
  return {
    companyId: firstText(record, 'companyId', 'id') || id,
    name: firstText(record, 'companyName', 'name'),
    url: firstText(record, 'companyUrl', 'url', 'website'),
  };
}

function website({ lighthouse: { hasData, mobile, desktop, ranAt } }: StoredAnalysis, { companyId, url }: Account): Html | '' {
  if (!url && !hasData) return '';
  const audit =
    url && button({ label: hasData ? 'Audit again' : 'Audit', small: true, press: call('_analysisAudit', companyId, url, element) });
  const day = ranAt && html`<span class="muted sm">Audited ${nearDay(ranAt)}</span>`;
  const scores = hasData ? on._lhBodyHtml({ mobile, desktop }) : empty({ text: 'The website has not been audited yet.' });
  return html`${sectionHead({ title: 'Website', actions: html`${day}${audit}` })}${scores}`;
}

function fit({ icpGrade, icpScore, fit: text, analyzedAt }: StoredAnalysis, account: Account): Html {
  const area = 'analysisFitArea';
  const known = _fmtIcpFit(text, _cfDayOf(analyzedAt));
  const grade = icpGrade && on._scorePill('ICP fit', icpGrade, icpScore);
  return html`${sectionHead({ title: 'ICP fit', actions: html`${grade}${fitButton(known ? 'Re-analyze' : 'Analyze', { ...account, area })}` })}
    <div id="${area}" class="fit-area">${known || html`<p class="muted">How well this account fits your target customer has not been looked at yet.</p>`}</div>`;
}

function person({ id, name, title, power, powerLabel, effPower, engaged, evidence, engagement, toneLabel }: PersonStanding): Html {
  const own = {
    class: `power ${on._gradeColor(power)}`,
    title:
      power === '—'
        ? undefined
        : ['Power ' + power, powerLabel, effPower !== power && `${effPower} as far as you are in touch`].filter(Boolean).join(' · '),
  };
  const chips = html`${engagement && on._engChip(engagement)}${toneLabel && on._toneChip(toneLabel)}`;
  const open = { type: 'button', class: 'cut', onclick: call('_openEntityPage', 'contact', id) };
  return html`<div class="standing ${!engaged && 'away'}"><span${attributes(own)}>${power}</span>
    <button${attributes(open)}>${name || 'Contact'}${title && html`<span class="muted"> · ${title}</span>`}</button>${chips}<span class="grow"></span>
    <span class="muted sm">${evidence || (engaged ? 'engaged' : 'not engaged')}</span></div>`;
}

function relationship({ rating, reason, ghosted, depth, perContact }: AccountStanding, deals: readonly DealRating[]): Html | '' {
  if (!perContact.length) return '';
  const best = deals.toSorted((a, b) => b.score - a.score)[0];
  const grades = html`${on._scorePill('Relationship', rating === '—' ? '' : rating)}${best && on._scorePill('Best deal', best.grade, best.score)}`;
  const said = ghosted ? 'They used to answer and have gone quiet.' : reason;
  return html`${sectionHead({ title: 'People', count: perContact.length, actions: grades })}<p class="said muted">${said} ${depth.label}.</p>${perContact.map(person)}`;
}

registerSection({
  type: 'analysis',
  label: 'Analysis',
  desc: 'How well the account fits, how its website does, and who of its people is engaged',
  category: 'analysis',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 5 },
  fits: ['company'],
  tables: ['contact', 'activity', 'opportunity'],
  async loadEntity(context) {
    if (context.type !== 'company') return { analysis: null, rel: null };
    const { companyId, name } = accountOf(context);
    const [analysis, rel, deals] = await Promise.all([
      ask(companyAnalysis, { companyId }),
      ask(companyRelationship, { companyId, name }),
      ask(companyDealRatings, { companyId, name }),
    ]);
    return { analysis: analysis.ok ? analysis : null, rel: rel.ok ? rel : null, deals: deals.ok ? deals : null };
  },
  renderEntity(context) {
    const { analysis, rel, deals, type } = context;
    if (type !== 'company') return '';
    if (!analysis && !rel) return unread('The analysis', 'analysis');
    const account = accountOf(context);
    return html`${analysis && html`${fit(analysis, account)}${website(analysis, account)}`}${rel && relationship(rel, deals?.deals ?? [])}`;
  },
});
