/** The four decisions that make a showing day: who, which homes, when, and a last look. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { minutesOf } from '../../shared/clock.ts';
import { createDay, dayBuyers, dayHomes, goesBy, type DayBuyer } from '../../shared/day-flow.ts';
import { mostStops, settleBreaks } from '../../shared/plan.ts';
import type { Break } from '../../shared/showing-day.ts';
import { fillNext } from '../home-slot.ts';
import { askPlan, changeFlow, newFlow, planOf, sheet, showSheet, type Flow, type HomeMeta, type Opening } from './state.ts';

export async function _sdfOpen(options: Opening = {}): Promise<void> {
  const flow = newFlow(options);
  sheet.day = undefined;
  changeFlow(flow);
  await showSheet();
  await readBuyers(flow);
}

/** Goes on with the plan that was left. */
export function _sdfTakeUp(): void {
  const { left } = sheet;
  delete sheet.left;
  changeFlow(left);
  sheet.paint();
}

/** Homes that were ticked before anybody was named wait for whoever is picked. */
const homesOf = ({ homes }: Opening): string[] | undefined => (Array.isArray(homes) ? homes.map(String).slice(0, mostStops) : undefined);

async function readBuyers(flow: Flow): Promise<void> {
  const answer = await ask(dayBuyers, {});
  if (sheet.flow !== flow) return;
  if (!answer.ok) {
    flow.unread = answer.error;
    return sheet.paint();
  }
  flow.buyers = answer.buyers;
  flow.preIds = homesOf(flow.opening);
  const buyer = named(flow, flow.opening);
  if (!buyer) return sheet.paint();
  flow.buyer = buyer;
  await _sdfNext();
}

/** Households that share a day are one party. */
function together(buyers: readonly DayBuyer[]): DayBuyer | undefined {
  const each = [...new Set(buyers)];
  const first = each.find(({ zoneId }) => zoneId) ?? each[0];
  return first && { ...first, name: each.map(({ name }) => name).join(' & '), contactIds: each.flatMap((one) => one.contactIds) };
}

/** The buyer that the user meant when they came here; words that fit several stand in the search. */
function named(flow: Flow, { contactId, contactIds = [], zoneId, who = '' }: Opening): DayBuyer | undefined {
  const { buyers = [] } = flow;
  if (contactIds.length) return together(contactIds.flatMap((id) => buyers.find((one) => one.contactIds.includes(id)) ?? []));
  if (contactId) return buyers.find(({ contactIds }) => contactIds.includes(contactId));
  if (zoneId) return buyers.find((one) => one.zoneId === zoneId);
  // "The Whitfields on Saturday" were typed with the day.
  const words = who
    .toLowerCase()
    .replace(/^the /, '')
    .replace(/(?<=\S) (?:at|for|from|in|next|on|this|to|today|tomorrow|tonight|with)\b.*$/, '')
    .trim();
  if (!words) return undefined;
  // A family is called by its name with an "s".
  const single = words.replace(/e?s$/, '');
  const tried = single !== words && single.length >= 3 ? [words, single] : [words];
  const found = buyers.filter((buyer) => tried.some((one) => goesBy(buyer, one)));
  if (found.length !== 1) flow.q = words;
  return found.length === 1 ? found[0] : undefined;
}

export function shownBuyers({ buyers = [], q }: Flow): DayBuyer[] {
  return buyers.filter((buyer) => goesBy(buyer, q));
}

export function _sdfQ(text: string): void {
  if (!sheet.flow) return;
  sheet.flow.q = text;
  sheet.paint();
}

/** Another buyer has other homes: what was picked for the one before goes, but for the homes that the user came with. */
export function _sdfBuyer(key: string): void {
  const { flow } = sheet;
  const buyer = flow?.buyers?.find((one) => one.key === key);
  if (!flow || !buyer) return;
  if (flow.buyer && flow.buyer.key !== key)
    Object.assign(flow, { picked: [], meta: {}, breaks: [], plan: undefined, preIds: homesOf(flow.opening) });
  flow.buyer = buyer;
  sheet.paint();
}

/** A home whose end was moved follows what is changed next, as the others do. */
function letGo({ meta }: Flow): void {
  for (const one of Object.values(meta)) {
    if (one.isHeld) delete one.at;
    delete one.isHeld;
  }
}

let latestHomes = 0;

/** Reads the homes of the tab that is on. An answer that was overtaken is dropped. */
async function readHomes(flow: Flow): Promise<void> {
  const turn = ++latestHomes;
  const { tab, search, buyer, preIds: ids } = flow;
  delete flow.homes;
  delete flow.unread;
  if (tab === 'search' && !search.trim()) flow.homes = [];
  sheet.paint();
  if (flow.homes) return;
  const wanted =
    tab === 'search' ? { q: search } : { zoneId: buyer?.zoneId ?? '', contactIds: buyer?.contactIds ?? [], ...(ids && { ids }) };
  const answer = await ask(dayHomes, wanted);
  if (turn !== latestHomes || sheet.flow !== flow) return;
  if (answer.ok) {
    flow.homes = answer.homes;
    for (const home of answer.homes)
      if (ids?.includes(home.id) && flow.picked.length < mostStops && !flow.picked.some(({ id }) => id === home.id)) flow.picked.push(home);
    if (tab === 'zone') delete flow.preIds;
  } else flow.unread = answer.error;
  sheet.paint();
}

export function _sdfTab(tab: string): void {
  if (!sheet.flow) return;
  sheet.flow.tab = tab === 'search' ? 'search' : 'zone';
  void readHomes(sheet.flow);
}

let typing: ReturnType<typeof setTimeout> | undefined;
export function _sdfSearch(text: string): void {
  const { flow } = sheet;
  if (!flow) return;
  flow.search = text;
  clearTimeout(typing);
  typing = setTimeout(() => sheet.flow === flow && void readHomes(flow), 250);
}

export function _sdfPick(id: string): void {
  const { flow } = sheet;
  const home = flow?.picked.find((one) => one.id === id) ?? flow?.homes?.find((one) => one.id === id);
  if (!flow || !home) return;
  if (flow.picked.includes(home)) flow.picked = flow.picked.filter((one) => one !== home);
  else if (flow.picked.length < mostStops) flow.picked.push(home);
  else return void on.showToast({ kind: 'info', title: 'Twelve homes is the most for a day' });
  letGo(flow);
  flow.plan = undefined;
  sheet.paint();
}

/** The date, the first home's time or the minutes a home. */
export function _sdfSet(field: 'date' | 'start' | 'mins', value: string): void {
  const { flow } = sheet;
  if (!flow || !value) return;
  if (field === 'mins') flow.mins = Math.min(600, Math.max(1, Math.round(Number(value)) || flow.mins));
  else flow[field] = value;
  if (field !== 'date') letGo(flow);
  // A start that the user pins to one home stays; the others move along.
  sheet.paint();
  if (field !== 'date') askPlan(flow);
}

function metaOf(flow: Flow, id: string): HomeMeta {
  return (flow.meta[id] ??= {});
}

/** Kept as it is typed, so that no redraw takes it away. */
export function _sdfNote(id: string, note: string): void {
  if (sheet.flow) metaOf(sheet.flow, id).note = note;
}

export function _sdfAsk(id: string, confirm: boolean): void {
  if (sheet.flow) metaOf(sheet.flow, id).confirm = confirm;
}

/** Sets when one home is seen; an empty time lets the plan choose again. */
export function _sdfStart(id: string, at: string): void {
  if (!sheet.flow) return;
  letGo(sheet.flow);
  if (at) metaOf(sheet.flow, id).at = at;
  else delete metaOf(sheet.flow, id).at;
  askPlan(sheet.flow);
}

export function _sdfEnd(id: string, value: string): void {
  const { flow } = sheet;
  const row = flow?.plan?.stops.find((one) => one.id === id);
  if (!flow || !row) return;
  const [start, end] = [minutesOf(row.at), minutesOf(value)];
  if (start === undefined || end === undefined || end <= start) {
    flow.error = 'The end has to be after the start.';
    return sheet.paint();
  }
  letGo(flow);
  const meta = metaOf(flow, id);
  meta.mins = end - start;
  if (!meta.at) Object.assign(meta, { at: row.at, isHeld: true });
  flow.error = '';
  askPlan(flow);
}

export function _sdfBreak(kind: Break['kind'], after: number): void {
  if (!sheet.flow) return;
  letGo(sheet.flow);
  sheet.flow.breaks.push({ kind, after });
  askPlan(sheet.flow);
}

/** Takes off the break of this place among the plan's breaks. */
export function _sdfBreakOff(at: number): void {
  const { flow } = sheet;
  if (!flow) return;
  letGo(flow);
  flow.breaks = settleBreaks(flow.breaks, flow.picked.length).filter((_, index) => index !== at);
  askPlan(flow);
}

/** Steps that were taken can be gone back to; the next one is reached as by its button. */
export function _sdfGo(step: number): void {
  const { flow } = sheet;
  if (!flow || flow.busy || flow.result) return;
  if (step === flow.step + 1) return void _sdfNext();
  if (step >= flow.step || step < 1) return;
  flow.step = step as Flow['step'];
  flow.error = '';
  sheet.paint();
  if (step === 3) askPlan(flow);
}

export async function _sdfNext(): Promise<void> {
  const { flow } = sheet;
  if (!flow) return;
  flow.error = '';
  if (flow.step === 1 && flow.buyer) {
    flow.step = 2;
    await readHomes(flow);
  } else if (flow.step === 2 && flow.picked.length) {
    flow.step = 3;
    flow.plan = undefined;
    sheet.paint();
    askPlan(flow);
  } else if (flow.step === 3 && flow.plan) {
    flow.step = 4;
    sheet.paint();
  } else if (flow.step === 4 && !flow.busy) await create(flow);
}

async function create(flow: Flow): Promise<void> {
  flow.busy = true;
  sheet.paint();
  const answer = await ask(createDay, { ...planOf(flow), contactIds: flow.buyer?.contactIds ?? [], date: flow.date });
  flow.busy = false;
  if (answer.ok) {
    flow.result = answer;
    if (sheet.left === flow) delete sheet.left;
    void fillNext();
  } else flow.error = answer.error || 'The day was not created.';
  if (sheet.flow === flow) sheet.paint();
}

/** Reads again what could not be read. */
export function _sdfAgain(): void {
  const { flow } = sheet;
  if (!flow) return;
  delete flow.unread;
  sheet.paint();
  void (flow.step === 1 ? readBuyers(flow) : readHomes(flow));
}
