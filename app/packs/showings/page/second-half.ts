import { ask } from '#core/page/ask.ts';
import { call, expose, later, type LaterOf, type Loader, loader, on } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { packCards } from '#packs/homes/shared/pack-cards.ts';
import { dayFeedback } from '../shared/day-feedback.ts';
import { questionBank } from '../shared/questions.ts';
import * as handlers from './handlers.ts';
import { fillNext, joinHome } from './home-slot.ts';

const flow: Loader<typeof import('./flow/index.ts')> = loader(() => import('./flow/index.ts'));

const cards: Loader<typeof import('./record-cards/index.ts')> = loader(() => import('./record-cards/index.ts'));

type Own = typeof handlers &
  LaterOf<typeof flow, '_sdfOpen' | '_sdfDay' | '_sdfOpenDay'> &
  LaterOf<typeof cards, '_sdStopFromRecord' | '_sdZoneLine'>;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
expose({ ...later(flow, ['_sdfOpen', '_sdfDay', '_sdfOpenDay']), ...later(cards, ['_sdStopFromRecord', '_sdZoneLine']) });
joinHome();
void fillNext();

on._zvsAction('showing_day', (options) => on._sdfOpen(options));
on._zvsOpens('showing_day', (id) => void on._sdfDay(id));

const dayCard = { fits: ['showing_day'], tables: ['showing_day'] };
for (const name of ['sd_stops', 'zevir_questions', 'sd_feedback']) packCards.add(name);
registerSection({
  ...dayCard,
  type: 'sd_stops',
  label: 'Stops',
  desc: 'The homes of the day, who is coming, and the page on which they rate them',
  defaultSize: { w: 7, h: 7 },
  async loadEntity({ id }) {
    const { readPeople } = await cards();
    return { sdPeople: await readPeople(id) };
  },
  renderEntity: (context) => cards.loaded?.drawDay(context) ?? '',
  afterRender: ({ id }) => void on._sdZoneLine(id),
});

registerSection({
  ...dayCard,
  type: 'zevir_questions',
  label: 'Vozi Zevir questions',
  desc: 'What your buyers are asked about each home',
  defaultSize: { w: 5, h: 5 },
  async loadEntity() {
    const [answer] = await Promise.all([ask(questionBank, {}), cards()]);
    return { vqBank: answer.ok ? answer.bank : answer.error };
  },
  renderEntity: (context) => cards.loaded?.drawQuestions(context) ?? '',
});

registerSection({
  type: 'sd_feedback',
  label: 'Feedback',
  desc: 'What buyers said of the homes they saw',
  defaultSize: { w: 7, h: 5 },
  fits: ['showing_day', 'contact'],
  tables: ['showing'],
  async loadEntity({ type, id }) {
    const forContact = type === 'contact';
    if (forContact && !on._reZonesOn()) return {};
    const [answer] = await Promise.all([ask(dayFeedback, forContact ? { contactId: id } : { recordId: id }), cards()]);
    return { sdFb: answer.ok ? { forContact, days: answer.days, advice: answer.advice } : answer.error };
  },
  renderEntity: ({ id, sdFb }) => (sdFb && cards.loaded?.drawFeedback(id, sdFb)) || '',
});

addToHead(({ type, id }) =>
  type === 'showing_day'
    ? html`${button({ label: 'See the day', icon: 'route', small: true, press: call('_sdfDay', id) })}${button({ label: 'Mark as done', small: true, press: call('_sdSetStatus', id, 'Completed') })}${button({ label: 'Cancel the day', small: true, press: call('_sdSetStatus', id, 'Cancelled', true) })}`
    : '',
);
